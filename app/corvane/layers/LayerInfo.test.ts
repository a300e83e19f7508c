import { expect, test } from 'vitest'
import LayerInfo, { getVisibleLayerIds } from './LayerInfo'

test('visible layers are found even if a service lists layers as their own ancestors', () => {
  const infos = [
    { id: 0, name: 'Own parent', parentLayerId: 0 },
    { id: 1, name: 'Group', parentLayerId: 2, subLayerIds: [2, 3] },
    { id: 2, name: 'Its child and parent', parentLayerId: 1, subLayerIds: [1] },
    { id: 3, name: 'Leaf', parentLayerId: 1 },
    { id: 4, name: 'Off', parentLayerId: 4, defaultVisibility: false },
  ].map((json) => new LayerInfo(json))
  expect(getVisibleLayerIds(infos)).toEqual([0, 3])
})
