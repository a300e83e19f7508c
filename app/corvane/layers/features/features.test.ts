import trackRequests from 'toolkit/trackRequests.fixture'
import { afterEach, beforeEach, expect, inject, it } from 'vitest'
import Extent from '../../geometry/Extent'
import Point from '../../geometry/Point'
import type Polygon from '../../geometry/Polygon'
import type Graphic from '../../graphic'
import CorvaneMap from '../../map'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import TimeExtent from '../../TimeExtent'
import FeatureLayer, { type FeatureLayerOptions } from '../FeatureLayer'
import OpenStreetMapLayer from '../OpenStreetMapLayer'
import readPages from './readPages'

const services = inject('services')
const countriesPath = '/server/rest/services/World/FeatureServer/2'
let map: CorvaneMap
beforeEach(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [5, 47], zoom: 5 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
})
afterEach(() => {
  map.destroy()
  map.container.remove()
})

async function add(servicePath: string, options?: FeatureLayerOptions) {
  const layer = new FeatureLayer(services + servicePath, options)
  const updated = new Promise((resolve) => layer.once('update-end', resolve))
  map.addLayer(layer)
  await updated
  return layer
}

const findByName = (layer: FeatureLayer, name: string) =>
  layer.graphics.find(({ attributes }) => attributes['NAME'] === name)
const countVertices = ({ geometry }: Graphic) => (geometry as Polygon).rings.flat().length

it('loads the features in view, and reuses the graphic of a feature that comes back into view', async () => {
  const layer = await add(countriesPath)
  const france = findByName(layer, 'France')!
  france.setSymbol(new SimpleFillSymbol())
  expect(findByName(layer, 'Australia')).toBeUndefined()
  const coarse = countVertices(france)

  await map.centerAt(new Point(134, -25))
  await expect.poll(() => findByName(layer, 'Australia')).toBeDefined()
  await expect.poll(() => findByName(layer, 'France')).toBeUndefined()
  await map.centerAndZoom(new Point(5, 47), 7)
  await expect.poll(() => findByName(layer, 'France')).toBe(france)
  expect(france.symbol).not.toBeNull()
  await expect.poll(() => countVertices(france)).toBeGreaterThan(coarse)
})

it('ignores a late response to an earlier query', async () => {
  const layer = await add(`/switch/late:900,0${countriesPath}`)
  const requestsFinished = trackRequests()
  layer.setDefinitionExpression("NAME = 'France'")
  await new Promise((resolve) => layer.once('update-start', resolve))
  layer.setDefinitionExpression("NAME IN ('Spain', 'Italy')")
  const names = () => layer.graphics.map(({ attributes }) => attributes['NAME']).sort()
  await expect.poll(names).toEqual(['Italy', 'Spain'])
  await requestsFinished()
  expect(names()).toEqual(['Italy', 'Spain'])
})

it('loads all features, even if the service returns only a part at a time', async () => {
  const where = "COUNTRY = 'FR'"
  const layer = await add('/server/rest/services/World/FeatureServer/0', {
    mode: FeatureLayer.MODE_SNAPSHOT,
    definitionExpression: where,
  })
  const count = await layer.queryCount({})
  expect(layer.graphics.length).toBe(count)
  expect(new Set(layer.graphics.map(({ attributes }) => attributes[layer.objectIdField])).size).toBe(count)
  const [first] = (await layer.queryFeatures({ orderByFields: ['POPULATION DESC'], num: 1 })).features
  expect(first!.attributes['NAME']).toBe('Paris')
})

const registersPath = '/server/rest/services/Registers/FeatureServer'

it.each([
  ['returns only some of them without saying so', 0],
  ['returns no list of IDs', 1],
  ['only supports paging', 2],
  ['has lowercase field names', 3],
  ['omits their IDs', 4],
])('reads all records from a server that %s, for the map and for other queries', async (_, id) => {
  const layer = await add(`${registersPath}/${id}`, { mode: FeatureLayer.MODE_SNAPSHOT })
  expect([layer.graphics.length, layer.drawingError]).toEqual([2600, null])
  const found = new Set<unknown>()
  for await (const { features } of readPages(layer.url!, { where: 'VISITORS > 50', outFields: ['NAME'] }))
    for (const feature of features) found.add(feature)
  expect(found.size).toBe(await layer.queryCount({ where: 'VISITORS > 50' }))
})

it('reports that a service returns only a part of its records, and shows more of them after zooming in', async () => {
  await map.centerAndZoom(new Point(-96.7, 40.81), 11)
  const layer = await add(`${registersPath}/5`)
  const initialCount = layer.graphics.length
  const message = 'The service returned only part of the results.'
  expect([layer.isIncomplete, layer.drawingError]).toEqual([true, message])
  await map.centerAndZoom(new Point(-96.7, 40.81), 15)
  await expect.poll(() => layer.graphics.length).toBeGreaterThan(initialCount)
  await map.centerAndZoom(new Point(5, 47), 11)
  await expect.poll(() => layer.drawingError).toBeNull()
})

it('shows features outside the extent in the description, with a default symbol if theirs is unknown', async () => {
  const description = await (await fetch(`${services}${countriesPath}?f=json`)).json()
  const resourceInfo = {
    ...description,
    extent: { xmin: 0, ymin: 0, xmax: 1, ymax: 1, spatialReference: { wkid: 102100 } },
    drawingInfo: { renderer: { type: 'simple', symbol: { type: 'newer' } } },
  }
  const layer = await add(countriesPath, { resourceInfo })
  expect(layer._getSymbol(findByName(layer, 'France')!)).toBeInstanceOf(SimpleFillSymbol)
})

it('selected features have full detail, and stay in the order in which they were selected', async () => {
  const layer = await add(countriesPath)
  const france = findByName(layer, 'France')!
  const coarse = countVertices(france)
  const selectionSymbol = new SimpleFillSymbol()
  layer.setSelectionSymbol(selectionSymbol)
  const [selected] = await layer.selectFeatures({ where: "NAME = 'France'" })
  expect(selected).toBe(france)
  expect(countVertices(france)).toBeGreaterThan(coarse)
  expect(layer._getSymbol(france)).toBe(selectionSymbol)
  const geometry = new Extent(133, -26, 134, -25, 4326)
  await layer.selectFeatures({ geometry }, FeatureLayer.SELECTION_ADD)
  expect(layer.getSelectedFeatures().map(({ attributes }) => attributes['NAME'])).toEqual([
    'France',
    'Australia',
  ])
  await layer.selectFeatures({ where: "NAME = 'France'" }, FeatureLayer.SELECTION_SUBTRACT)
  layer.clearSelection()
  expect(layer.getSelectedFeatures()).toEqual([])
  await expect.poll(() => findByName(layer, 'Australia')).toBeUndefined()
})

it('selects features that the map hides because of their time only by ID', async () => {
  const layer = await add('/server/rest/services/Transportation/Traffic/FeatureServer/0')
  map.setTimeExtent(new TimeExtent(0, 1000))
  expect(await layer.selectFeatures({ where: 'OBJECTID = 1' })).toEqual([])
  expect(await layer.selectFeatures({ objectIds: [1] })).toHaveLength(1)
})

it('shows selected features at any time only if users can edit them', async () => {
  const layer = await add('/server/rest/services/Transportation/Traffic/FeatureServer/0', {
    mode: FeatureLayer.MODE_SNAPSHOT,
  })
  const [feature] = await layer.selectFeatures({ objectIds: [1] })
  map.setTimeExtent(new TimeExtent(0, 1000))
  expect(layer._getSymbol(feature!)).toBeNull()
  layer.capabilities = 'Query,Delete'
  expect(layer._getSymbol(feature!)).not.toBeNull()
  layer.clearSelection()
  expect(layer._getSymbol(feature!)).toBeNull()
})

it("reports why a layer can't be loaded, and still loads other layers", async () => {
  const errors: string[] = []
  for (const failure of ['html', 'cut', 'error:400', 'status:503']) {
    const layer = new FeatureLayer(`${services}/switch/${failure}${countriesPath}`)
    const failed = new Promise<Error>((resolve) => layer.once('error', ({ error }) => resolve(error)))
    map.addLayer(layer)
    errors.push((await failed).message)
    expect(layer.loaded).toBe(false)
  }
  expect(errors.every(Boolean)).toBe(true)
  expect((await add(countriesPath)).graphics.length).toBeGreaterThan(5)
})

it('queries and edits a feature collection without a service', async () => {
  const features = ['a', 'b', 'Ä'].map((name, i) => ({
    geometry: { x: i, y: 0 },
    attributes: { ID: i + 1, name, day: Date.UTC(2026, 4, i + 1) },
  }))
  const fields = [
    { name: 'ID', type: 'corvaneFieldTypeOID' },
    { name: 'name', type: 'corvaneFieldTypeString' },
    { name: 'day', type: 'corvaneFieldTypeDate' },
  ]
  const layer = new FeatureLayer({
    layerDefinition: { geometryType: 'corvaneGeometryPoint', objectIdField: 'ID', fields },
    featureSet: { features },
  })
  expect([layer.loaded, layer.isEditable()]).toEqual([true, false])
  layer.setEditable(true)
  const [b] = await layer.selectFeatures({ where: "name = 'b'" })
  expect(b).toBe(layer.graphics[1])
  const geometry = new Extent(-0.5, -1, 1.5, 1, 4326)
  expect(await layer.queryIds({ geometry, orderByFields: ['name DESC'] })).toEqual([2, 1])
  expect(await layer.queryIds({ orderByFields: ['name'] })).toEqual([1, 3, 2])
  const { adds } = await layer.applyEdits([b!], null, [layer.graphics[0]!])
  expect([adds[0]!.objectId, layer.graphics.length]).toEqual([4, 2])
  layer.setDefinitionExpression("day + 1 > date '2026-05-03'")
  expect(await layer.queryCount({})).toBe(1)
})

it.each([[[7, 7, 8]], [[2, null, 8]]])(
  'features have IDs of their own if a column OBJECTID with the values %j is no key',
  async (values) => {
    const fields = [{ name: 'OBJECTID', type: 'corvaneFieldTypeInteger' }]
    const features = values.map((OBJECTID) => ({ attributes: { OBJECTID } }))
    const layer = new FeatureLayer({ layerDefinition: { type: 'Table', fields }, featureSet: { features } })
    expect(await layer.queryIds({})).toEqual([1, 2, 3])
    expect(layer.graphics.map(({ attributes }) => attributes['OBJECTID'])).toEqual(values)
  },
)

it('features without an ID get one in the column OBJECTID if it is unique', async () => {
  const features = [{ attributes: { OBJECTID: 1 } }, { attributes: {} }, { attributes: { OBJECTID: 3 } }]
  const layer = new FeatureLayer({ layerDefinition: { type: 'Table' }, featureSet: { features } })
  expect(await layer.queryIds({})).toEqual([1, 2, 3])
  expect(layer.objectIdField).toBe('OBJECTID')
})
