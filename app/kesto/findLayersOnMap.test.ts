import type CorvaneMap from 'corvane/map'
import { expect, test } from 'vitest'
import findLayersOnMap from './findLayersOnMap'
import type { LayerNames } from './findStoredLayers'

const server = 'https://town.example/services'
const beds = { id: 'beds', title: 'Beds', url: `${server}/Green/FeatureServer/4` }
const namesake = { id: 'other', title: 'Beds', url: `${server}/Hotels/FeatureServer/0` }
const land = { id: 'land', title: 'Land', url: `${server}/Land/MapServer` }
/** A map on which only the service of `namesake` responds. */
const map = {
  itemInfo: { itemData: { operationalLayers: [namesake, beds, land] } },
  getLayer: (id: string) => (id === namesake.id ? { loaded: true } : undefined),
} as unknown as CorvaneMap

test.each<[what: string, stored: LayerNames, found: LayerNames | null | undefined]>([
  ['the layer that shows', namesake, namesake],
  ['a silent one, not its namesake', { id: 'beds', title: 'Beds' }, null],
  ['a silent one that was put back', { ...beds, id: 'before' }, null],
  ['a silent one by its address alone', { id: '', url: `${beds.url}/?token=x` }, null],
  ['a part of a silent service', { id: 'land_3', title: 'Trees' }, null],
  ['a part of one that was put back', { id: 'old_3', title: 'Trees', url: `${land.url}/3` }, null],
  ['a part of a silent service, not its namesake', { title: 'Beds', url: `${land.url}/3` }, null],
  ['nothing of what is gone', { ...beds, title: 'Lawns', id: 'lawns' }, undefined],
])('stored settings apply to %s', (_what, stored, found) => {
  expect(findLayersOnMap([stored], [namesake], (layer) => layer, map)).toEqual([found])
})
