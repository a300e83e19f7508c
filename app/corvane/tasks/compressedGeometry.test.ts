/*
 * Checks that text with base 32 numbers becomes the right line, and that directions join such
 * lines. The table covers plain lines, upper case digits, Z and M values and empty text. The
 * second test goes through a feature set whose features carry the text.
 */
import { expect, it } from 'vitest'
import SpatialReference from '../SpatialReference'
import readCompressedGeometry from './compressedGeometry'
import DirectionsFeatureSet from './DirectionsFeatureSet'

it.each<[string, number[][], object]>([
  [
    '+a+14+1e-2+3',
    [
      [3.6, 4.6],
      [3.4, 4.9],
    ],
    {},
  ],
  [
    '+A+14+1E-2+3',
    [
      [3.6, 4.6],
      [3.4, 4.9],
    ],
    {},
  ],
  [
    '+0+1+1+a+14+1e-2+3|+2+5-1',
    [
      [3.6, 4.6, 2.5],
      [3.4, 4.9, 2],
    ],
    { hasZ: true },
  ],
  [
    '+0+1+3+a+14+1e-2+3|+2+5-1|+4+8+4',
    [
      [3.6, 4.6, 2.5, 2],
      [3.4, 4.9, 2, 3],
    ],
    { hasZ: true, hasM: true },
  ],
  [
    '+0+1+2+a+14+1e-2+3|+4+8+4',
    [
      [3.6, 4.6, 2],
      [3.4, 4.9, 3],
    ],
    { hasM: true },
  ],
  ['', [], {}],
])('"%s" is decoded as the line %j', (text, path, flags) => {
  // In the first row, "a" is the factor 10, and the steps 36, 46 and -2, 3 add up to 36, 46 and
  // 34, 49, which gives [3.6, 4.6] and [3.4, 4.9].
  const spatialReference = { wkid: 102100 }
  const line = readCompressedGeometry(text, new SpatialReference(spatialReference))
  expect(line.toJson()).toEqual({ ...flags, paths: [path], spatialReference })
})

it('the lines of all maneuvers are merged into one, without duplicate points', () => {
  const spatialReference = { wkid: 102100 }
  const directions = new DirectionsFeatureSet({
    summary: { totalLength: 3, envelope: { xmin: 0, ymin: 0, xmax: 2, ymax: 2, spatialReference } },
    features: ['+1+0+0+1+1', '+1+1+1+1+1', ''].map((compressedGeometry) => ({
      attributes: {},
      compressedGeometry,
    })),
  })
  // The first line ends at [1, 1], where the second begins, so that point may appear only once.
  // The empty text adds no point.
  expect(directions.mergedGeometry.toJson()).toEqual({
    paths: [
      [
        [0, 0],
        [1, 1],
        [2, 2],
      ],
    ],
    spatialReference,
  })
  expect(directions).toMatchObject({
    totalLength: 3,
    extent: { xmax: 2 },
    strings: [undefined, undefined, undefined],
  })
})
