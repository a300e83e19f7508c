import './testPage'
import config from 'corvane/config'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import orluneUtils from 'corvane/orlune/utils'
import waitForAllLayers from 'corvane/orlune/waitForAllLayers.fixture'
import type PopupBase from 'corvane/PopupBase'
import type PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import type TextSymbol from 'corvane/symbols/TextSymbol'
import GeometryService from 'corvane/tasks/GeometryService'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import MapUrlParamsHandler from './MapUrlParamsHandler'

const services = inject('services')
orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`
config.defaults.geometryService = new GeometryService(
  `${services}/server/rest/services/Utilities/Geometry/GeometryServer`,
)

let map: CorvaneMap
const log: string[] = []
beforeEach(async () => {
  log.length = 0
  for (const level of ['error', 'log'] as const)
    vi.spyOn(console, level).mockImplementation((text) => void log.push(String(text)))
  const container = document.createElement('div')
  container.style.cssText = 'width: 800px; height: 600px'
  document.body.append(container)
  const response = await orluneUtils.createMap('demonstration', container)
  await waitForAllLayers(response)
  map = response.map
  map.itemInfo = response.itemInfo
})
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

const apply = (parameters: Record<string, string>) =>
  MapUrlParamsHandler.postProcessUrlParams(parameters, map)
const getCenter = () => {
  const center = map.extent.getCenter()
  return [center.getLongitude(), center.getLatitude()].map((value) => Math.round(value * 100) / 100)
}
const expectCenter = (x: number, y: number) => expect.poll(getCenter, { message: log.join() }).toEqual([x, y])

it('shows the extent or center that the URL specifies, in any coordinate system', async () => {
  apply({ extent: '-120;30;-100;40' })
  await expect.poll(() => getCenter()[0], { message: log.join() }).toBe(-110)
  apply({ center: '10,50', marker: '20;20' })
  await expectCenter(10, 50)
  apply({ center: '1113194.9;6446275.8;102100' })
  await expectCenter(10, 50)
  apply({ center: '20.5deg;-30.25;abc' })
  await expectCenter(20.5, -30.25)
  // Meters in a UTM zone, which only the geometry service can convert.
  apply({ center: '500000;4649776;32633' })
  await expectCenter(15, 42)
  apply({ extent: '490000,4600000,510000,4699552,32633' })
  await expectCenter(15, 42)
  expect(log).toEqual([])
})

it("doesn't move the map if the user has moved or zoomed it before the location is known", async () => {
  const [center, level] = [getCenter(), map.getLevel()]
  for (const [index, [name, value]] of Object.entries({
    center: '10,50',
    extent: '-120;30;-100;40',
    marker: '10;50',
  }).entries()) {
    apply({ [name]: value })
    await map.setLevel(level + 1 + index)
    expect([name, getCenter(), map.getLevel()]).toEqual([name, center, level + 1 + index])
  }
})

it("logs or ignores invalid parameters, and doesn't move the map", async () => {
  const before = getCenter()
  for (const [name, value, line] of [
    ['extent', '', 'Wrong extent parameters.'],
    ['extent', '1;2;3', 'Wrong extent parameters.'],
    ['extent', 'a,b,c,d', 'Wrong extent parameters.'],
    ['extent', '1,2,Infinity,4', 'Wrong extent parameters.'],
    ['center', '5', ''],
    ['center', 'x;y', ''],
    ['center', '5;5;999999', 'Project center point error.'],
    ['marker', '5deg;5', ''],
    ['marker', ';5', ''],
    ['query', 'Citizen Requests', 'query URL parameter is not correct.'],
    ['query', 'No such layer;1=1', 'Invalid layer name or id.'],
    ['query', 'requests;NO_FIELD;1', 'Invalid field name or type in query URL parameter.'],
    ['query', 'requests;KIND;12abc', 'Invalid field name or type in query URL parameter.'],
    ['query', 'requests;OBJECTID=-1', 'No result from query URL parameter.'],
  ] as const) {
    log.length = 0
    apply({ [name]: value })
    await expect.poll(() => log.join(), { message: `${name}=${value}` }).toBe(line)
  }
  expect(getCenter()).toEqual(before)
})

it('shows a pin with its label at the location, and the title as plain text', async () => {
  apply({ marker: '10;50;;<b>Here</b>;https://nowhere.invalid/pin.png;Home' })
  await expectCenter(10, 50)
  const layer = map.getLayer(map.graphicsLayerIds.at(-1)!) as GraphicsLayer
  const [pin, label] = layer.graphics as [GraphicsLayer['graphics'][0], GraphicsLayer['graphics'][0]]
  const pinSymbol = pin.symbol as PictureMarkerSymbol
  expect([pinSymbol.width, pinSymbol.height, pinSymbol.xoffset, pinSymbol.yoffset]).toEqual([26, 26, 0, 13])
  const text = label.symbol as TextSymbol
  expect([text.text, text.xoffset, text.yoffset]).toEqual(['Home', 13, 26])
  const popup = map.infoWindow as PopupBase
  popup.setFeatures([pin])
  popup.show(map.extent.getCenter())
  await expect.poll(() => popup.domNode.textContent).toContain('<b>Here</b>')
})

it("publishes a search text for the page's search boxes", () => {
  const published = vi.fn()
  const handle = topic.subscribe('publishData', published)
  apply({ find: 'Library Square' })
  handle.remove()
  expect(published).toHaveBeenCalledWith('framework', 'framework', { searchString: 'Library Square' }, true)
})

it("finds features by a clause or a field's value, and shows them in the pop-up", async () => {
  const popup = map.infoWindow as PopupBase
  apply({ query: 'citizen requests;OBJECTID=3' })
  await expect.poll(() => popup.isShowing, { message: log.join() }).toBe(true)
  expect(popup.getSelectedFeature()!.attributes['OBJECTID']).toBe(3)
  expect(map.getScale()).toBeLessThan(2500)
  popup.hide()
  // A sublayer has no layer of its own on the map.
  apply({ query: "Parcels;ADDRESS;O'Brien" })
  await expect.poll(() => log.join()).toBe('No result from query URL parameter.')
  apply({ query: 'Zoning;ZONE;I-1' })
  await expect.poll(() => popup.isShowing, { message: log.join() }).toBe(true)
  expect(popup.features!.every(({ attributes }) => attributes['ZONE'] === 'I-1')).toBe(true)
  expect(popup.features!.length).toBeGreaterThan(5)
  // The pop-up shows the names of codes, as after a click.
  await expect.poll(() => popup.domNode.textContent).toContain('Industrial')
})

it('finds features by the column that the URL specifies if others have a similar name or title', async () => {
  const fields = [
    { name: 'NAME', type: 'corvaneFieldTypeString' },
    { name: 'name', type: 'corvaneFieldTypeString' },
    { name: 'NAME_1', alias: 'NAME', type: 'corvaneFieldTypeString' },
    { name: 'STATE', alias: 'State code', type: 'corvaneFieldTypeString' },
    { name: 'STATE_NAME', alias: 'State', type: 'corvaneFieldTypeString' },
  ]
  const features = ['abcbc', 'cabab', 'bcaca'].map(([NAME, name, NAME_1, STATE, STATE_NAME]) => ({
    geometry: { x: 0, y: 0 },
    attributes: { NAME, name, NAME_1, STATE, STATE_NAME },
  }))
  const layerDefinition = { geometryType: 'corvaneGeometryPoint' as const, fields }
  map.addLayer(new FeatureLayer({ layerDefinition, featureSet: { features } }, { id: 'towns' }))
  const popup = map.infoWindow as PopupBase
  // No column has both the name and the title "STATE", so the last match decides.
  const foundColumns = { NAME: 'NAME', name: 'name', STATE: 'STATE_NAME' }
  for (const [text, column] of Object.entries(foundColumns)) {
    apply({ query: `towns;${text};a` })
    await expect.poll(() => popup.getSelectedFeature()?.attributes[column]).toBe('a')
  }
})

it('finds features of a layer that is added later', async () => {
  apply({ query: 'late;OBJECTID=3' })
  await expect.poll(() => log.join()).toBe('Invalid layer name or id.')
  const { url } = map.getLayer('requests') as FeatureLayer
  map.addLayer(new FeatureLayer(url!, { id: 'late' }))
  const popup = map.infoWindow as PopupBase
  await expect.poll(() => popup.getSelectedFeature()?.attributes['OBJECTID']).toBe(3)
})
