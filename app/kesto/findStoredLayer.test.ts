import { expect, test } from 'vitest'
import findStoredLayer from './findStoredLayer'

const at = (id: string, title: string, path: string) => ({ id, title, url: `https://town.example/${path}` })
const houses = at('land_1', 'Houses', 'Town/MapServer/1')

test.each([
  ['the very layer', [at('land_2', 'Houses', 'Town/MapServer/1'), houses], 1],
  ['one that was renamed', [{ ...houses, title: 'Buildings' }], 0],
  ['one whose service has moved', [at('land_1', 'Houses', 'New/MapServer/1')], 0],
  ['one that another map has under another id', [at('x', 'All Houses', 'Town/MapServer/1')], 0],
  [
    'the namesake among several',
    [at('x', 'Old', 'Town/MapServer/1'), at('y', 'Houses', 'Town/MapServer/1')],
    1,
  ],
  ['not what another map has under the id', [at('land_1', 'Counties', 'Land/MapServer/1')], -1],
])('settings are for %s', (_what, layers, index) => {
  expect(findStoredLayer(houses, layers, (layer) => layer)).toBe(layers[index])
})
