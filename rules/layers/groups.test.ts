import { expect, test } from 'vitest'
import createGroupFinder from './groups'

test('a layer is returned with all its groups, even if a service lists it as its own ancestor', () => {
  const layers = [
    { id: 0, parentLayerId: -1 },
    { id: 1, parentLayerId: 0 },
    { id: 2, parentLayerId: 1 },
    { id: 3, parentLayerId: 3 },
    { id: 4, parentLayerId: 5 },
    { id: 5, parentLayerId: 4 },
    { id: 6 },
  ]
  const chainOf = createGroupFinder(layers)
  const chains = layers.map((layer) => chainOf(layer).map(({ id }) => id))
  expect(chains).toEqual([[0], [1, 0], [2, 1, 0], [3], [4, 5], [5, 4], [6]])
})
