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
  ['a layer on the map', namesake, namesake],
  ['an unavailable layer, not another one with its title', { id: 'beds', title: 'Beds' }, null],
  ['an unavailable layer that was added again with another ID', { ...beds, id: 'before' }, null],
  ['an unavailable layer that was stored only by URL', { id: '', url: `${beds.url}/?token=x` }, null],
  ['a sublayer of an unavailable service', { id: 'land_3', title: 'Trees' }, null],
  [
    'a sublayer of an unavailable service that was added again',
    { id: 'old_3', title: 'Trees', url: `${land.url}/3` },
    null,
  ],
  [
    'a sublayer of an unavailable service, not another layer with its title',
    { title: 'Beds', url: `${land.url}/3` },
    null,
  ],
  ['no layer if theirs was removed from the map', { ...beds, title: 'Lawns', id: 'lawns' }, undefined],
])('stored settings apply to %s', (_what, stored, found) => {
  expect(findLayersOnMap([stored], [namesake], (layer) => layer, map)).toEqual([found])
})
