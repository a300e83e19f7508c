/*
 * Checks renderers without a map: the tests read JSON with `fromJson` and ask the result for a
 * symbol, visual values, the renderer for a zoom level or its JSON. The sample markers differ only
 * in their red component, so one number tells which symbol was chosen.
 */
import { expect, it } from 'vitest'
import type { Attributes } from '../graphic'
import { fromJson } from './jsonUtils'
import type { RendererJSON } from './Renderer'
import type ScaleDependentRenderer from './ScaleDependentRenderer'

const marker = (red: number) => ({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  color: [red, 0, 0, 255],
  size: 9,
  angle: 0,
  xoffset: 0,
  yoffset: 0,
})

/** The red component of a feature's symbol, which tells the symbols apart. */
function redOf(json: RendererJSON, attributes: Attributes): number | undefined {
  // Undefined means that the feature has no symbol. An unknown renderer type would throw instead.
  return fromJson(json)!.getSymbol({ attributes })?.color?.r
}

/**
 * Values are joined with the delimiter, so a road with 2 lanes looks for 'road, 2'. A null value
 * takes part as '<Null>', and a red of 9 marks the default symbol.
 */
const unique: RendererJSON = {
  type: 'uniqueValue',
  field1: 'KIND',
  field2: 'LANES',
  field3: null,
  fieldDelimiter: ', ',
  defaultLabel: 'Others',
  defaultSymbol: marker(9),
  uniqueValueInfos: [
    { value: 'road, 2', label: 'Road', symbol: marker(1) },
    { value: 'road, <Null>', symbol: marker(2) },
  ],
}
/**
 * The classes share the boundary 10, which is expected to belong to the lower one. Without a
 * default symbol, values above 20 and null have none. In the normalized case, 30 / 2 = 15 falls in
 * the second class.
 */
const breaks: RendererJSON = {
  type: 'classBreaks',
  field: 'POP',
  minValue: 0,
  defaultLabel: null,
  defaultSymbol: null,
  classBreakInfos: [
    { classMinValue: 0, classMaxValue: 10, label: 'few', symbol: marker(1) },
    { classMinValue: 10, classMaxValue: 20, label: 'many', symbol: marker(2) },
  ],
}

it.each<[string, RendererJSON, Attributes, number | undefined]>([
  ['a simple renderer', { type: 'simple', symbol: marker(5) }, {}, 5],
  ['a combination of two fields', unique, { KIND: 'road', LANES: 2 }, 1],
  ['a missing value', unique, { KIND: 'road', LANES: null }, 2],
  ['an unlisted value', unique, { KIND: 'path', LANES: 1 }, 9],
  ['the boundary between two classes', breaks, { POP: 10 }, 1],
  ['a value in the upper class', breaks, { POP: 10.5 }, 2],
  ['a value above all classes', breaks, { POP: 21 }, undefined],
  ['a missing number', breaks, { POP: null }, undefined],
  [
    'a normalized value',
    { ...breaks, normalizationType: 'corvaneNormalizeByField', normalizationField: 'AREA' },
    { POP: 30, AREA: 2 },
    2,
  ],
])('a feature has the right symbol for %s', (_, json, attributes, red) => {
  expect(redOf(json, attributes)).toBe(red)
})

/**
 * Sizes are in points and transparency is in percent here, while the visuals checked below have
 * pixels and opacity.
 */
const variables = [
  {
    type: 'colorInfo',
    field: 'V',
    stops: [
      { value: 0, color: [0, 0, 0, 255] },
      { value: 10, color: [200, 100, 0, 255], label: 'ten' },
    ],
  },
  {
    type: 'sizeInfo',
    field: 'V',
    minDataValue: 0,
    maxDataValue: 10,
    minSize: 6,
    maxSize: 12,
    valueUnit: 'unknown',
  },
  { type: 'transparencyInfo', field: 'V', minDataValue: 0, maxDataValue: 10, transparencyValues: [100, 0] },
  { type: 'rotationInfo', field: 'DIR', rotationType: 'arithmetic' },
]

it("reading and writing a renderer doesn't change it", () => {
  // The empty description has to survive, as do the nulls in the other samples.
  const simple = {
    type: 'simple',
    label: 'All',
    description: '',
    symbol: marker(1),
    visualVariables: variables,
  }
  for (const json of [simple, unique, breaks])
    expect(JSON.parse(JSON.stringify(fromJson(json)!.toJson()))).toEqual(json)
})

it('color, size, opacity, and rotation depend on values', () => {
  const renderer = fromJson({ type: 'simple', symbol: marker(1), visualVariables: variables })!
  // 5 is halfway from 0 to 10, so the color is half of (200, 100, 0). The size is midway between 8
  // and 16 pixels, which are 6 and 12 points, and 50 percent transparency is an opacity of 0.5.
  // The arithmetic angle of 30 becomes 90 - 30 = 60.
  const visuals = renderer.getVisuals({ attributes: { V: 5, DIR: 30 } }, 1000)!
  expect(visuals).toMatchObject({ color: { r: 100, g: 50, b: 0 }, size: 12, opacity: 0.5, rotation: 60 })
  // Values beyond the range keep its end values, here 16 pixels and full opacity.
  expect(renderer.getVisuals({ attributes: { V: 99 } }, 1000)).toMatchObject({ size: 16, opacity: 1 })
  expect(renderer.getVisuals({ attributes: { V: null } }, 1000)).toEqual({})
  expect(renderer.hasVisualVariables('sizeInfo', false)).toBe(true)
  expect(renderer.isScaleDependent).toBe(false)
})

it('sizes in meters grow when zooming in', () => {
  const width = { type: 'sizeInfo', field: 'W', valueUnit: 'meters' }
  const renderer = fromJson({ type: 'simple', symbol: marker(1), visualVariables: [width] })!
  // 50 meters are about 188,976 pixels at 96 per inch. Divided by the scales, that is 18.9 and
  // 37.8, and the expected sizes are these rounded to quarters of a pixel.
  const sizes = [10_000, 5000].map((scale) => renderer.getVisuals({ attributes: { W: 50 } }, scale)!.size)
  expect(sizes).toEqual([19, 37.75])
  expect(renderer.isScaleDependent).toBe(true)
  // A wrapper depends on the scale when the renderer inside it does.
  expect(fromJson({ type: 'temporal', observationRenderer: renderer.toJson() })!.isScaleDependent).toBe(true)
})

it('a range without a last zoom level includes all closer ones', () => {
  // Level 3 itself belongs to the range, and level 2 doesn't.
  const rendererInfos = [{ minZoom: 3, maxZoom: null, renderer: { type: 'simple', symbol: marker(1) } }]
  const renderer = fromJson({ type: 'scaleDependent', rendererInfos }) as ScaleDependentRenderer
  expect([2, 3, 20].map((level) => !!renderer.getRenderer(level))).toEqual([false, true, true])
})
