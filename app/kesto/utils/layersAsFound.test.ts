import { expect, it } from 'vitest'
import layersAsFound from './layersAsFound'

it('keeps what was there before the first tool until the last one has gone', () => {
  expect(layersAsFound.keep('roads', true)).toBe(true)
  // The second one finds the layer as the first has left it.
  expect(layersAsFound.keep('roads', false)).toBe(true)
  layersAsFound.forget('roads')
  expect(layersAsFound.get('roads')).toBe(true)
  layersAsFound.forget('roads')
  expect(layersAsFound.get('roads')).toBeUndefined()
})
