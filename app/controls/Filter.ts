import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import Filter from 'kesto/controls/Filter'
import FilterParameters from 'kesto/controls/FilterParameters'
import type { FilteredLayer } from 'kesto/filter/FilterFields'
import type { FilterObject } from 'kesto/filter/FilterObject'
import make from 'toolkit/make'
import type { Section, Show } from '../controls'

const server = `${location.origin}/server/rest/services`
const citiesUrl = `${server}/World/MapServer`
const requestsUrl = `${location.origin}/demo/server/rest/services/CitizenRequests/FeatureServer/0`

interface Example {
  caption: string
  url: string
  center: [number, number]
  zoom: number
  where: string
  /** Adds the layer to the map, and returns a function that filters it. */
  addTo(map: CorvaneMap): (clause: string) => void
}

const examples: Example[] = [
  {
    caption: '135,000 cities',
    url: `${citiesUrl}/0`,
    center: [10, 40],
    zoom: 2,
    where: "POPULATION >= 1000000 AND COUNTRY_NAME <> 'China'",
    addTo(map) {
      const layer = new OrluneDynamicMapServiceLayer(citiesUrl)
      layer.setVisibleLayers([0])
      map.addLayer(layer)
      return (clause) => layer.setLayerDefinitions([clause])
    },
  },
  {
    caption: 'citizen requests, with coded values and dates',
    url: requestsUrl,
    center: [-96.7, 40.82],
    zoom: 13,
    where: "STATUS = 'new'",
    addTo(map) {
      const layer = new FeatureLayer(requestsUrl, { outFields: ['*'] })
      map.addLayer(layer)
      return (clause) => layer.setDefinitionExpression(clause)
    },
  },
]

/** Shows a filter that changes the map, can be saved and opened again, and asks for the values that it leaves open. */
function showExample(show: Show, { caption, url, center, zoom, where, addTo }: Example): void {
  const filter = show(caption, new Filter({ enableAskForValues: true }), { width: 640 })
  void filter.buildByExpr(url, where)

  const container = make('div')
  const mapNode = make('div')
  mapNode.style.blockSize = '280px'
  const buttons = make('p')
  const output = make('output')
  const form = new FilterParameters()
  container.append(mapNode, buttons, form.domNode, output)
  show('the filtered map', container, { width: 400 })
  const map = new CorvaneMap(mapNode, { center, zoom })
  map.addLayer(new OrluneTiledMapServiceLayer(`${server}/Light/MapServer`))
  const apply = addTo(map)
  apply(where)

  const applyClause = (clause: string | null) => {
    if (!clause) return
    apply(clause)
    output.textContent = clause
  }
  const addButton = (textContent: string, onclick: () => void) => {
    const button = make('button', 'kesto-btn', { type: 'button', textContent, onclick })
    buttons.append(button, ' ')
    return button
  }
  let saved: FilterObject | null = null
  addButton('Use', async () => {
    saved = filter.toJson()
    if (!saved) return
    const isAsking = filter.isAskForValues(saved)
    applyButton.hidden = form.domNode.hidden = !isAsking
    if (isAsking) form.build(url, await request<FilteredLayer>({ url, content: { f: 'json' } }), saved)
    else applyClause(saved.expr ?? null)
  })
  const applyButton = addButton('Apply', () => applyClause(form.getFilterExpr()))
  applyButton.hidden = true
  addButton('Reopen', () => {
    if (saved) void filter.buildByFilterObj(url, saved)
  })
}

export default ((show) => {
  for (const example of examples) showExample(show, example)
  const missing = show('a layer that doesn’t exist', new Filter(), { width: 390 })
  void missing.buildByExpr(`${server}/World/MapServer/99`)
  void show('no expression yet', new Filter(), { width: 390 }).buildByExpr(requestsUrl)
}) satisfies Section
