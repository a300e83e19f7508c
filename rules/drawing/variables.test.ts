import { expect, it } from 'vitest'
import { withVisuals } from './symbols'
import { type ColorMath, createWeightFunction, readVariable, variablesIn, visualsOf } from './variables'

const colorMath: ColorMath<number[]> = {
  interpolate: (from, to, fraction) =>
    from.map((value, channel) => value + (to[channel]! - value) * fraction),
  withOpacity: (color, opacity) => [...color.slice(0, 3), opacity * 255],
}
const range = { field: 'V', minDataValue: 0, maxDataValue: 10 }
const marker = { type: 'corvaneSMS', color: [9, 9, 9, 100], size: 6, angle: 20, outline: { width: 1 } }
const area = { type: 'corvaneSFS', color: [9, 9, 9, 100], outline: { width: 1 } }
const picture = { type: 'corvanePMS', width: 10, height: 20 }
const sizes = { ...range, type: 'sizeInfo', minSize: 10, maxSize: 30 }
const byScale = {
  type: 'sizeInfo',
  expression: 'view.scale',
  stops: [
    { value: 0, size: 4 },
    { value: 2000, size: 8 },
  ],
}

it.each<[string, { type: string }, object, object]>([
  ['grows with the value', marker, { visualVariables: [sizes] }, { size: 20 }],
  ['keeps its aspect ratio when it grows', picture, { visualVariables: [sizes] }, { width: 10, height: 20 }],
  ['gets a wider outline if it is an area', area, { visualVariables: [sizes] }, { outline: { width: 20 } }],
  [
    'changes only its outline if the variable targets it',
    marker,
    { visualVariables: [{ ...sizes, target: 'outline' }] },
    { size: 6, outline: { width: 20 } },
  ],
  [
    'has a size range that depends on the scale',
    marker,
    { visualVariables: [{ ...sizes, minSize: byScale }] },
    { size: 18 },
  ],
  [
    'is as long as on the ground',
    marker,
    { visualVariables: [{ ...sizes, valueUnit: 'inches' }] },
    { size: expect.closeTo(0.36) },
  ],
  [
    'covers the same area as on the ground',
    marker,
    { visualVariables: [{ ...sizes, valueUnit: 'inches', valueRepresentation: 'area' }] },
    { size: expect.closeTo(0.1817, 4) },
  ],
  [
    'gets the transparency of its value, except for its outline',
    marker,
    { visualVariables: [{ ...range, type: 'transparencyInfo', transparencyValues: [0, 80] }] },
    { color: [9, 9, 9, 153], outline: { width: 1 } },
  ],
  [
    'rotates starting from its own angle',
    marker,
    { visualVariables: [{ type: 'rotationInfo', field: 'v' }] },
    { angle: 25 },
  ],
  [
    'rotates counterclockwise from east',
    marker,
    { rotationExpression: '[V]', rotationType: 'arithmetic' },
    { angle: 105 },
  ],
  ['doesn’t change without a value', marker, { visualVariables: [{ ...sizes, field: 'W' }] }, marker],
])('a symbol %s', (_, symbol, renderer, changed) => {
  const variables = variablesIn(renderer).map((stored) => readVariable(stored, (color) => color))
  const visuals = visualsOf(variables, { attributes: { V: 5 } }, { scale: 1000, unitsPerInch: 72 }, colorMath)
  expect(withVisuals(symbol, visuals, colorMath)).toMatchObject(changed)
})

const classesOf = (...sizes: number[]) => sizes.map((size) => ({ symbol: { size } }))
const sizedBy = (options: object) => ({ visualVariables: [{ type: 'sizeInfo', field: 'N', ...options }] })

it.each<[string, object, { symbol: object }[], number | undefined]>([
  ['its number', { type: 'classBreaks', field: 'N' }, classesOf(4, 8, 8, 20), 3],
  ['its negative rank', { type: 'classBreaks', field: 'N' }, classesOf(20, 8, 4), -3],
  ['its share', { type: 'classBreaks', field: 'N', normalizationField: 'OF' }, classesOf(4, 8), 0.5],
  ['not set if all dots have the same size', { type: 'classBreaks', field: 'N' }, classesOf(8, 8), undefined],
  [
    'not set if the dots grow in both directions',
    { type: 'classBreaks', field: 'N' },
    classesOf(9, 4, 9),
    undefined,
  ],
  ['its number with a continuous size', sizedBy({ minSize: 4, maxSize: 20 }), [], 3],
  [
    'its negative rank with size stops',
    sizedBy({
      stops: [
        { value: 1, size: 20 },
        { value: 9, size: 4 },
      ],
    }),
    [],
    -3,
  ],
  [
    'not set if only the outlines differ',
    sizedBy({ target: 'outline', minSize: 1, maxSize: 4 }),
    [],
    undefined,
  ],
])('the weight of a feature is %s', (_, renderer, classes, expected) => {
  expect(createWeightFunction(renderer, classes)?.({ attributes: { N: 3, OF: 6 } })).toBe(expected)
})
