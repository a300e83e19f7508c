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

test.each([
  ['its pop-up', 1, { popupInfo: { title: 'One' } }],
  ['none, where it lists it without one', 2, { popupInfo: undefined }],
  ['nothing of a pop-up, where it doesn’t list it', 3, {}],
])('of a sublayer the web map tells %s', (_, id, expected) => {
  const details = layerDetails(map, `${service.toUpperCase()}/`, id, { popupInfo: undefined })
  expect(details).toStrictEqual({ title: `Layer ${id}`, ...expected })
})
