import type CorvaneMap from 'corvane/map'
import { expect, test } from 'vitest'
import { updateFromWebMap } from './layerDetails'

const service = 'https://maps.example.org/rest/services/Town/MapServer'
const mapOf = (...operationalLayers: object[]) =>
  ({ itemInfo: { itemData: { operationalLayers } } }) as unknown as CorvaneMap

const makeLayer = (id: string, title: string, definitionExpression?: string, layerUrl = `${service}/1`) => ({
  ...{ id, title, url: layerUrl },
  layerDefinition: { definitionExpression },
})
const open = makeLayer('a', 'Open requests', 'STATUS = 1')
const closed = makeLayer('b', 'Closed requests', 'STATUS = 2')
const movedUrl = `${service.replace('Town', 'City')}/7`
/** A service that was published again, with another layer on top. */
const republished = (url: string) => ({
  ...{ id: 'town', url, layerType: 'OrluneMapServiceLayer' },
  resourceInfo: { layers: ['Signs', 'New', 'Closed requests'].map((name, id) => ({ id, name })) },
})
const sublayerAt = (url: string) => {
  return { id: 'town_2', definitionExpression: undefined, url: `${url}/2`, baseURL: `${url}/`, layerId: '2' }
}

test.each<[what: string, layers: object[], changes: object, overrides?: object]>([
  [
    'filtered differently',
    [open, { ...closed, layerDefinition: { definitionExpression: 'STATUS = 3' } }],
    { definitionExpression: 'STATUS = 3' },
  ],
  [
    'stripped of its filter',
    [{ ...closed, layerDefinition: undefined }, open],
    { definitionExpression: undefined },
  ],
  [
    'renamed and filtered differently',
    [makeLayer('b', 'Done', 'STATUS = 3'), open],
    { title: 'Done', definitionExpression: 'STATUS = 3' },
  ],
  ['removed and added again', [open, { ...closed, id: 'c' }], { id: 'c' }],
  [
    'moved to another service',
    [makeLayer('b', 'Closed requests', 'STATUS = 2', movedUrl)],
    { url: movedUrl, baseURL: movedUrl.slice(0, -1), layerId: '7' },
  ],
  ['removed', [open], {}],
  [
    'removed, if another service has a layer with its title',
    [makeLayer('x', 'Closed requests', 'A = 1', movedUrl)],
    {},
  ],
  [
    'renamed, if it was stored without an ID',
    [makeLayer('x', 'Done', 'A = 1')],
    { id: 'x', title: 'Done', definitionExpression: 'A = 1' },
    { id: undefined },
  ],
  ['given a new number', [republished(service)], sublayerAt(service), { id: 'town_1' }],
  [
    'given a new number, if it was stored without an ID',
    [republished(service)],
    sublayerAt(service),
    { id: undefined },
  ],
  ['given a new number in another service', [republished(movedUrl)], sublayerAt(movedUrl), { id: 'town_1' }],
  [
    'given a new number, if its URL contains a token',
    [republished(`${service}?token=a/b`)],
    { ...sublayerAt(service), url: `${service}/2?token=a/b`, layerId: '2?token=a/b' },
    { id: 'town_1' },
  ],
  [
    'removed, if it was stored without an ID and its service has another layer with its title',
    [makeLayer('x', 'Closed requests', 'A = 1', `${service}/2`)],
    {},
    { id: undefined },
  ],
  [
    'removed, if it was stored without an ID',
    [makeLayer('x', 'Closed requests', 'A = 1', movedUrl)],
    {},
    { id: undefined },
  ],
])('a stored layer matches the web map after it was %s', (_, layers, changes, overrides) => {
  const stored = {
    ...{ id: 'b', title: 'Closed requests', definitionExpression: 'STATUS = 2' },
    ...{ url: `${service}/1`, baseURL: `${service}/`, layerId: 1 },
    ...overrides,
  }
  expect(updateFromWebMap(mapOf(...layers), [stored])).toEqual([{ ...stored, ...changes }])
})

test.each([
  ['its pop-up', 1, { title: 'One', popupInfo: { title: 'One' } }],
  ['no pop-up if it lists the sublayer without one', 2, { title: 'Layer 2', popupInfo: undefined }],
  [
    'nothing about the pop-up if the sublayer is not listed',
    3,
    { title: 'Layer 3', popupInfo: { title: 'Old' } },
  ],
])('for a sublayer, the web map specifies %s', (_, layerId, expected) => {
  const map = mapOf({
    id: 'town',
    url: service,
    layerType: 'OrluneMapServiceLayer',
    resourceInfo: { layers: [1, 2, 3].map((id) => ({ id, name: `Layer ${id}` })) },
    layers: [{ id: 1, name: 'One', popupInfo: { title: 'One' } }, { id: 2 }],
  })
  const stored = { baseURL: `${service.toUpperCase()}/`, layerId, popupInfo: { title: 'Old' } }
  const [found] = updateFromWebMap(map, [stored], { popupInfo: undefined })
  expect(found).toEqual({ ...stored, id: `town_${layerId}`, ...expected })
})

test('a stored sublayer gets the title of the one that has taken its number', () => {
  const stored = ['Gone', 'New'].map((title, layerId) => ({ title, baseURL: `${service}/`, layerId }))
  const layers = [{ id: 0, name: 'New' }]
  const map = mapOf({
    id: 'town',
    url: service,
    layerType: 'OrluneMapServiceLayer',
    resourceInfo: { layers },
  })
  expect(updateFromWebMap(map, stored).map(({ title }) => title)).toEqual(['New', 'New'])
})
