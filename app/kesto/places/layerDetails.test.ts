import type CorvaneMap from 'corvane/map'
import { expect, test } from 'vitest'
import { layerDetails } from './layerDetails'

const service = 'https://maps.example.org/rest/services/Town/MapServer'
const map = {
  itemInfo: {
    itemData: {
      operationalLayers: [
        {
          url: service,
          layerType: 'OrluneMapServiceLayer',
          layerObject: {},
          resourceInfo: { layers: [1, 2, 3].map((id) => ({ id, name: `Layer ${id}` })) },
          layers: [{ id: 1, popupInfo: { title: 'One' } }, { id: 2 }],
        },
      ],
    },
  },
} as unknown as CorvaneMap

test('of two layers at one address, what the web map says of the one that is meant', () => {
  const entry = (title: string, definitionExpression: string) => ({
    title,
    url: `${service}/1`,
    layerObject: {},
    layerDefinition: { definitionExpression },
  })
  const open = entry('Open requests', 'STATUS = 1')
  const closed = entry('Closed requests', 'STATUS = 2')
  const told = (...operationalLayers: object[]) =>
    layerDetails({ itemInfo: { itemData: { operationalLayers } } } as unknown as CorvaneMap, {
      ...{ baseURL: `${service}/`, layerId: 1 },
      ...{ title: 'Closed requests', definitionExpression: 'STATUS = 2' },
    })
  expect(told(closed, open)).toEqual({ title: 'Closed requests', definitionExpression: 'STATUS = 2' })
  expect(told({ ...closed, title: 'Done' }, open).title).toBe('Done')
  expect(told({ ...open, title: 'Closed requests' }).definitionExpression).toBe('STATUS = 1')
  expect(told(open)).toEqual({})
})

test.each([
  ['its pop-up', 1, { popupInfo: { title: 'One' } }],
  ['none, where it lists it without one', 2, { popupInfo: undefined }],
  ['nothing of a pop-up, where it doesn’t list it', 3, {}],
])('of a sublayer the web map tells %s', (_, id, expected) => {
  const details = layerDetails(
    map,
    { baseURL: `${service.toUpperCase()}/`, layerId: id },
    { popupInfo: undefined },
  )
  expect(details).toStrictEqual({ title: `Layer ${id}`, ...expected })
})
