import { expect, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import PixelBlock, { type PixelArray } from './PixelBlock'
import VectorFieldPixelFilter from './pixelFilters/VectorFieldPixelFilter'

const block = (pixelType: string, pixels: PixelArray[], options: object = {}) =>
  new PixelBlock({ width: pixels[0]!.length, height: 1, pixelType, pixels, statistics: [], ...options })

it.each([
  ['the first of two bands becomes gray', block('U8', [Uint8Array.of(7), Uint8Array.of(9)]), [7, 7, 7, 255]],
  [
    'values are scaled to the range in the statistics',
    block('U16', [Uint16Array.of(100, 228, 355)], { statistics: [{ minValue: 100, maxValue: 355 }] }),
    [0, 0, 0, 255, 128, 128, 128, 255, 255, 255, 255, 255],
  ],
  [
    'without statistics, values are scaled to the range of the pixel type',
    block('U16', [Uint16Array.of(65535)]),
    [255, 255, 255, 255],
  ],
  [
    'equal values become black',
    block('F32', [Float32Array.of(5)], { statistics: [{ minValue: 5, maxValue: 5 }] }),
    [0, 0, 0, 255],
  ],
  [
    'masked pixels are transparent',
    block('U8', [Uint8Array.of(1, 2)], { mask: Uint8Array.of(0, 1) }),
    [0, 0, 0, 0, 2, 2, 2, 255],
  ],
  [
    'a mask of another size is ignored',
    block('U8', [Uint8Array.of(1)], { mask: Uint8Array.of(0, 1) }),
    [1, 1, 1, 255],
  ],
  [
    'values outside the range are limited to 0 and 255',
    block('S16', [Int16Array.of(900), Int16Array.of(-5), Int16Array.of(50)], {
      statistics: [{ minValue: 0, maxValue: 255 }],
    }),
    [255, 0, 50, 255],
  ],
])('pixel values are converted to colors: %s', (_, pixels, expected) => {
  expect([...pixels.getAsRGBA()]).toEqual(expected)
})

it('invalid sizes and bands are rejected, and a copy is independent of its original', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(() => new PixelBlock({ width: 0, height: 1, pixels: [], statistics: [] })).toThrow('incorrect width')
  const small = block('S16', [Int16Array.of(1, 2)])
  expect(() => small.addData({ pixels: Int16Array.of(1), statistics: { minValue: 1, maxValue: 1 } })).toThrow(
    'Inconsistent pixel data size',
  )
  expect([small.getPlaneCount(), error.mock.calls.length]).toEqual([undefined, 1])
  const copy = small.clone()
  copy.pixels[0]![0] = 9
  expect([small.pixels[0]![0], copy.pixels[0]]).toEqual([1, Float32Array.of(9, 2)])
  error.mockRestore()
})

it('the vector field filter converts two bands to strength and direction', () => {
  const filter = new VectorFieldPixelFilter({ isDataUV: true })
  filter.setUnits('corvaneKnots', 'corvaneMetersPerSecond')
  const [u, v] = [Float32Array.of(3, 0, 1, 0), Float32Array.of(4, 1, 0, -1)]
  const pixelBlock = new PixelBlock({
    width: 2,
    height: 2,
    pixels: [u, v],
    pixelType: 'F32',
    statistics: [
      { minValue: 0, maxValue: 0 },
      { minValue: 0, maxValue: 0 },
    ],
  })
  const { computeMagnitudeAndDirection } = filter
  const { locations } = computeMagnitudeAndDirection({ pixelBlock, extent: new Extent(0, 0, 10, 10) })
  expect(u[0]).toBeCloseTo(2.57222, 5)
  expect([...v].map((angle) => Math.round(angle * 100) / 100)).toEqual([36.87, 0, 90, 180])
  expect(locations).toEqual([
    [2.5, 7.5],
    [7.5, 7.5],
    [2.5, 2.5],
    [7.5, 2.5],
  ])
  expect(pixelBlock.statistics[1]).toEqual({ minValue: 0, maxValue: 180 })
  const singleBandBlock = block('F32', [Float32Array.of(1)], { statistics: [{ minValue: 1, maxValue: 1 }] })
  expect(() =>
    computeMagnitudeAndDirection({ pixelBlock: singleBandBlock, extent: new Extent(0, 0, 1, 1) }),
  ).toThrow('two bands')
})
