import Extent from 'corvane/geometry/Extent'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import { openPopupFor } from 'corvane/map/showFeatures'
import PrintTask from 'corvane/tasks/PrintTask'
import PrintTemplate from 'corvane/tasks/PrintTemplate'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import StatisticDefinition from 'corvane/tasks/StatisticDefinition'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, it, vi } from 'vitest'
import openWidget from '../openWidget.fixture'
import FieldFilter from './FieldFilter'
import nls from './nls/strings.json'
import type SummaryConfig from './SummaryConfig'
import summarize, { counterText } from './summarize'
import type Widget from './Widget'

const server = `${inject('services')}/server/rest/services`
const layerFilter = 'POPULATION > 1000000'
const config: SummaryConfig = {
  summaryLayer: {
    id: 'great-cities',
    filterField: 'COUNTRY',
    fields: [
      { type: 'SUM', label: 'People', field: ' POPULATION ' },
      { type: 'AVG', label: '', field: 'POPULATION' },
      { type: 'MAX', label: 'Most', field: 'POPULATION' },
    ],
  },
  showFeatureCount: true,
  featureCountLabel: 'Cities',
  displayCluster: true,
}

async function open(map: string | object = 'great-cities', changes: SummaryConfig = {}, width = 980) {
  const options = { map: await openWebMap(map), config: { ...config, ...changes }, width }
  const widget = await openWidget<Widget>('Summary', options)
  // The map's layers are known a moment later.
  await expect.poll(() => widget.targetLayer || message(widget).textContent).toBeTruthy()
  return widget
}

const message = ({ domNode }: Widget) => domNode.querySelector<HTMLElement>('.message')!

/** The service's own statistics for the map's view. */
async function queryService({ extent }: CorvaneMap, where = layerFilter): Promise<number[]> {
  const outStatistics = (['count', 'sum', 'avg', 'max'] as const).map(
    (statisticType) =>
      new StatisticDefinition({
        statisticType,
        onStatisticField: 'POPULATION',
        outStatisticFieldName: statisticType,
      }),
  )
  const query = new Query({ where, geometry: extent, outStatistics })
  const { features } = await new QueryTask(`${server}/World/FeatureServer/0`).execute(query)
  const { count, sum, avg, max } = features[0]!.attributes as Record<string, number>
  return [count!, sum ?? 0, avg!, max!]
}

const whenIdle = (widget: Widget) => expect.poll(() => widget.containerNode.ariaBusy).toBeNull()

function selectFilter({ filterNode }: Widget, value: string): void {
  filterNode.value = value
  filterNode.dispatchEvent(new Event('change'))
}

it('shows the same values as the service, after any sequence of pans and filters', async () => {
  const widget = await open()
  const { map, filterNode } = widget
  const layer = widget.targetLayer!
  await expect.poll(() => filterNode.length).toBeGreaterThan(20)
  const check = async (where?: string) => {
    await whenIdle(widget)
    const expected = await queryService(map, where)
    await expect.poll(() => widget.sumData[0]).toBe(expected[0])
    for (const [index, value] of expected.entries()) expect(widget.sumData[index]).toBeCloseTo(value, 3)
  }
  await check()
  const texts = [...widget.domNode.querySelectorAll('[role=img]')].map((node) => node.ariaLabel)
  expect(texts).toEqual(widget.sumData.map((value) => counterText(value, 17)))

  // Across the date line, with Japan in one part of the view and Alaska in the other.
  await map.setExtent(new Extent(14_000_000, 0, 27_000_000, 8_000_000, 102100))
  await check()
  for (const country of ['JP', 'CN', '', 'IN']) {
    selectFilter(widget, country)
    void map.setExtent(map.extent.offset(2_000_000, 0))
    await new Promise((resolve) => setTimeout(resolve, 30))
  }
  await expect.poll(() => map.extent.getCenter().getLongitude()).toBeCloseTo(80, -1)
  await check(`${layerFilter} AND COUNTRY = 'IN'`)
  expect(layer.getDefinitionExpression()).toBe(`(${layerFilter}) AND (COUNTRY = 'IN')`)

  selectFilter(widget, '')
  await expect.poll(() => map.extent.getWidth()).toBeGreaterThan(20_000_000)
  expect(layer.getDefinitionExpression()).toBe(layerFilter)
  await check()
})

it('shows clusters instead of the layer while it’s open, and sends no requests while it’s closed', async () => {
  const widget = await open()
  const { map, clusterLayer } = widget
  const layer = widget.targetLayer!
  await whenIdle(widget)
  expect([layer.visible, layer.suspended, clusterLayer.visible]).toEqual([true, true, true])
  const clusterLabels = clusterLayer.graphics.filter(({ symbol }) => symbol!.type === 'textsymbol')
  const countOf = ({ attributes }: Graphic) => attributes['Count'] as number
  expect(clusterLabels.reduce((sum, label) => sum + countOf(label), 0)).toBe(widget.sumData[0])
  // A printed map may show more than the view, and has to note that features beyond it are missing.
  const { operationalLayers } = new PrintTask(server)._getPrintDefinition(map, new PrintTemplate())
  expect(operationalLayers.find(({ id }) => id === clusterLayer.id)).toHaveProperty('covered')

  const graphic = clusterLabels.find((label) => countOf(label) > 1)!
  const mapPoint = graphic.geometry as never
  const stopPropagation = vi.fn()
  clusterLayer.onClick({ graphic, mapPoint, screenPoint: map.toScreen(mapPoint), stopPropagation } as never)
  expect(stopPropagation).toHaveBeenCalled()
  expect(map.infoWindow.isShowing).toBe(true)
  const [count, people] = summarize(graphic.attributes['Data'] as Graphic[], widget.fields)
  for (const part of [`${count} Features`, `Cities: ${count}`, `People: ${people}`, 'Population: '])
    await expect.poll(() => map.infoWindow.domNode.textContent).toContain(part)

  layer.hide()
  expect(clusterLayer.visible).toBe(false)
  layer.show()
  // Another widget also shows clusters instead of this layer.
  const other = await openWidget<Widget>('Summary', { map, config })
  await expect.poll(() => other.clusterLayer.visible).toBe(true)
  other.setState('closed')
  other.onClose()
  expect(layer.suspended).toBe(true)
  const values = widget.sumData
  widget.setState('closed')
  widget.onClose()
  expect([layer.suspended, clusterLayer.visible, map.infoWindow.isShowing]).toEqual([false, false, false])
  await map.setExtent(new Extent(0, 0, 9_000_000, 8_000_000, 102100))
  expect([widget.containerNode.ariaBusy, widget.sumData]).toEqual([null, values])
  widget.setState('opened')
  widget.onOpen()
  await whenIdle(widget)
  expect(widget.sumData[0]).toBe((await queryService(map))[0])
})

it('closes only its own pop-up when the clusters change', async () => {
  const widget = await open()
  const { map, clusterLayer } = widget
  await whenIdle(widget)
  const [graphic] = clusterLayer.graphics
  const mapPoint = graphic!.geometry as never
  clusterLayer.onClick({ graphic, mapPoint, stopPropagation() {} } as never)
  expect(map.infoWindow.isShowing).toBe(true)
  clusterLayer.setColor('#000000')
  expect(map.infoWindow.isShowing).toBe(false)
  await openPopupFor(map, [new Graphic(mapPoint)])
  clusterLayer.setColor('#ffffff')
  expect(map.infoWindow.isShowing).toBe(true)
})

it('ignores features of an earlier view, and counts again after a refresh', async () => {
  const widget = await open('monuments', { summaryLayer: { id: 'monuments-4', fields: [] } })
  const { map } = widget
  const layer = widget.targetLayer!
  await expect.poll(() => widget.sumData[0]).toBeGreaterThan(0)
  await map.centerAndZoom(map.extent.getCenter(), 18)
  const count = await layer.queryCount({ geometry: map.extent })
  expect(count).toBeLessThan(40)
  await expect.poll(() => widget.sumData[0]).toBe(count)
  await whenIdle(widget)

  // On a wall display, no one moves the map.
  const values = widget.sumData
  layer.refresh()
  await expect.poll(() => widget.sumData !== values).toBe(true)
})

it('shows a message if it can’t count, and tries again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const widget = await open()
  await whenIdle(widget)
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new Error('No'))
  const getMessage = () => widget.domNode.querySelector<HTMLElement>('.message')!
  widget._summarize()
  await expect.poll(() => getMessage().textContent).toContain(nls.failed)
  expect(widget.domNode.querySelector('[role=img]')!.ariaLabel).toBe('-')
  fetchSpy.mockRestore()
  getMessage().querySelector('button')!.click()
  expect(getMessage().hidden).toBe(true)
  await whenIdle(widget)
  expect(widget.sumData[0]).toBe((await queryService(widget.map))[0])

  // This time, the widget tries again by itself when the connection is back.
  const offlineSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new Error('No'))
  widget._summarize()
  await expect.poll(() => getMessage().textContent).toContain(nls.failed)
  offlineSpy.mockRestore()
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => getMessage().hidden).toBe(true)
  await whenIdle(widget)
  expect(widget.sumData[0]).toBe((await queryService(widget.map))[0])
})

it('counts all features, even if a service returns fewer at a time than it promises', async () => {
  const widget = await open('monuments', {
    summaryLayer: { id: 'monuments-4', fields: [{ type: 'SUM', label: '', field: 'VISITORS' }] },
  })
  await expect.poll(() => widget.targetLayer).toBeTruthy()
  const task = new QueryTask(widget.targetLayer!.url!)
  // There are many pages, and the machine may be busy.
  await expect.poll(() => widget.containerNode.ariaBusy, { timeout: 80_000 }).toBeNull()
  const geometry = widget.map.extent
  expect(widget.sumData[0]).toBe(await task.executeForCount(new Query({ geometry })))
  expect(widget.sumData[0]).toBeGreaterThan(1000)
})

const places: [string, number, number, number | null][] = [
  ['East', 179.5, 0, 1],
  ["King's", -179.5, 1, 2.5],
  ['East', -178, 2, null],
  ['Elsewhere', 0, 0, 100],
  ['Hidden', 179, 0, 50],
]
const notesMap = {
  baseMap: { baseMapLayers: [{ id: 'ground', url: `${server}/Light/MapServer` }] },
  operationalLayers: [
    {
      id: 'notes',
      title: 'Notes',
      featureCollection: {
        layers: [
          {
            id: 'places',
            layerDefinition: {
              geometryType: 'corvaneGeometryPoint',
              objectIdField: 'ID',
              definitionExpression: "SIDE <> 'Hidden'",
              fields: [
                { name: 'ID', type: 'corvaneFieldTypeOID' },
                { name: 'SIDE', type: 'corvaneFieldTypeString' },
                { name: 'POPULATION', type: 'corvaneFieldTypeDouble' },
                // Another column, which only differs in its blanks.
                { name: ' POPULATION ', type: 'corvaneFieldTypeInteger' },
              ],
            },
            featureSet: {
              geometryType: 'corvaneGeometryPoint',
              features: places.map(([SIDE, x, y, POPULATION]) => ({
                attributes: { SIDE, POPULATION, ' POPULATION ': 1 },
                geometry: { x, y, spatialReference: { wkid: 4326 } },
              })),
            },
          },
        ],
      },
    },
  ],
}

it('counts features that are stored in the web map, on both sides of the date line and only in the view', async () => {
  const widget = await open(structuredClone(notesMap), {
    summaryLayer: { ...config.summaryLayer, id: 'places', filterField: 'SIDE' },
  })
  const { map, clusterLayer, filterNode } = widget
  await map.setExtent(new Extent(19_500_000, -900_000, 20_500_000, 900_000, 102100))
  await expect.poll(() => widget.sumData).toEqual([3, 3, 1.75, 2.5])
  expect(clusterLayer._features!.map(({ geometry }) => geometry!.spatialReference.wkid)).toEqual([
    102100, 102100, 102100,
  ])
  expect([...filterNode.options].map(({ text }) => text)).toEqual([
    'All',
    'East',
    'Elsewhere',
    'Hidden',
    "King's",
  ])
  selectFilter(widget, "King's")
  await expect.poll(() => widget.sumData).toEqual([1, 1, 2.5, 2.5])
  await expect.poll(() => map.extent.getCenter().y).toBeCloseTo(111_325, -3)
})

it('shows as many counters as there is room for, and a dot for each page', async () => {
  const widget = await open('great-cities', {}, 500)
  const dots = () => [...widget.domNode.querySelectorAll<HTMLElement>('li')]
  const captions = () =>
    [...widget.domNode.querySelectorAll<HTMLElement>('.counters span')]
      .filter((node) => node.checkVisibility())
      .map(({ textContent }) => textContent)
  expect(dots().map(({ id }) => id)).toEqual(['pageSum0', 'pageSum1'])
  expect(captions()).toEqual(['Cities', 'People'])
  dots()[1]!.querySelector('button')!.click()
  expect(captions()).toEqual(['Population', 'Most'])
  widget.domNode.parentElement!.style.inlineSize = '300px'
  await expect.poll(captions).toEqual(['Population'])
  widget.domNode.parentElement!.style.inlineSize = '980px'
  await expect.poll(captions).toEqual(['Cities', 'People', 'Population', 'Most'])
  expect(dots()).toEqual([])
})

it.each([
  ['great-cities', { summaryLayer: { id: 'gone' } }, nls.missingSummaryLayerInConfig],
  ['great-cities', { summaryLayer: undefined }, nls.missingSummaryLayerInConfig],
  [{ baseMap: notesMap.baseMap }, {}, nls.missingLayerInWebMap],
])('says what is missing', async (map, changes, text) => {
  const widget = await open(map, changes)
  await expect.poll(() => widget.domNode.querySelector('.message')!.textContent).toBe(text)
  expect(widget.containerNode.checkVisibility()).toBe(false)
})

it('a missing field affects only its own value, or the filter', async () => {
  const [people, ...others] = config.summaryLayer!.fields!
  const fields = [people!, { type: 'SUM' as const, label: 'Money', field: 'BUDGET' }, ...others]
  const summaryLayer = { ...config.summaryLayer, filterField: 'CONTINENT', fields }
  const widget = await open('great-cities', { summaryLayer })
  await whenIdle(widget)
  const [count, sum, average, max] = await queryService(widget.map)
  expect(widget.sumData).toEqual([count, sum, null, expect.closeTo(average!, 2), max])
  expect(widget.aliases[2]).toBe('Money: not available')
  expect(widget.filterNode.checkVisibility()).toBe(false)
})

it('clears everything about a layer that was removed from the map, until it’s added again', async () => {
  const widget = await open()
  const { map, clusterLayer, filterNode } = widget
  const layer = widget.targetLayer!
  await expect.poll(() => filterNode.length).toBeGreaterThan(20)
  selectFilter(widget, 'JP')
  await whenIdle(widget)
  map.removeLayer(layer)
  expect(message(widget).textContent).toBe(nls.missingSummaryLayerInConfig)
  const parts = [widget.containerNode, filterNode, widget.domNode.querySelector('li')]
  expect(parts.some((part) => part?.checkVisibility())).toBe(false)
  expect([clusterLayer.visible, layer.getDefinitionExpression()]).toEqual([false, layerFilter])
  map.addLayer(layer)
  await expect.poll(() => filterNode.length).toBeGreaterThan(20)
  // The map may still be moving.
  await expect.poll(async () => widget.sumData[0]! - (await queryService(map))[0]!).toBe(0)
  expect([clusterLayer.visible, message(widget).textContent]).toEqual([true, ''])
})

it('filters a layer by values of every type, in addition to the layer’s own filter', async () => {
  const map = await openWebMap('demonstration')
  const layer = map.getLayer('requests') as FeatureLayer
  // Other tests may add requests in the meantime.
  const baseQuery = { where: 'OBJECTID <= 300' }
  const totalCount = await layer.queryCount(baseQuery)
  for (const name of ['KIND', 'STATUS', 'PRIORITY', 'REPORTED', 'REPORTED_BY', 'GLOBALID']) {
    const filter = new FieldFilter(layer, layer.fields.find((field) => field.name === name)!)
    const choices = await filter.readChoices(new AbortController().signal)
    const query = choices.length <= 12 ? baseQuery : {}
    let sum = 0
    for (const [value, label] of choices.slice(0, 12)) {
      expect(label).toBeTruthy()
      filter.select(value)
      sum += await layer.queryCount(query)
    }
    if (choices.length <= 12) {
      filter.select('')
      layer.setDefinitionExpression(`${name} IS NULL`)
      sum += await layer.queryCount(query)
      expect(sum, name).toBe(totalCount)
    } else expect(sum, name).toBeGreaterThanOrEqual(12)
    filter.select('')
    layer.setDefinitionExpression(null)
  }
  // Two filters on one layer are combined, and can be removed in any order.
  const [first, second] = ['KIND', 'STATUS'].map((name) => new FieldFilter(layer, layer.getField(name)!))
  first!.select('2')
  second!.select('new')
  expect(layer.getDefinitionExpression()).toBe("(KIND = 2) AND (STATUS = 'new')")
  first!.select('')
  expect(layer.getDefinitionExpression()).toBe("STATUS = 'new'")
  second!.select('')
  expect([layer.getDefinitionExpression(), await layer.queryCount(baseQuery)]).toEqual([null, totalCount])
  map.destroy()
})

it.each([
  [1234567.891, '1,234,567.89'],
  [0.004321, '0.00432'],
  [-12.5, '-12.5'],
  [123456789012345.67, '123456789012346'],
  [1e21, '-'],
  [null, '-'],
])('formats %s as %s', (value, text) => {
  expect(counterText(value, 17)).toBe(text)
})
