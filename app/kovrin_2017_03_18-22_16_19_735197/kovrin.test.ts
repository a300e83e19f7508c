import Feature from 'ol/Feature'
import LineString from 'ol/geom/LineString'
import { fromLonLat } from 'ol/proj'
import type Style from 'ol/style/Style'
import { expect, test } from 'vitest'
import { formatLength } from './resources/formatLength'
import * as expressions from './resources/kovrin_expressions'
import { style_Watches0, styleCache_Watches0 } from './styles/Watches0_style'

test('the color of a warning depends on the exact name of its type', () => {
  const fillOf = (prod_type?: string) =>
    (style_Watches0(new Feature({ prod_type })).at(-1) as Style).getFill()!.getColor()
  expect(fillOf('Severe Thunderstorm Warning')).toBe('rgba(223,102,91,0.54)')
  const other = 'rgba(233,55,210,0.54)'
  expect(['severe thunderstorm warning', 'constructor', undefined].map(fillOf)).toEqual([other, other, other])
  fillOf('Severe Thunderstorm Warning')
  expect(Object.keys(styleCache_Watches0)).toHaveLength(4)
})

test('lengths are in feet up to a mile', () => {
  const degreesPerMeter = 180 / Math.PI / 6378137
  const formatNorthward = (meters: number) =>
    formatLength(new LineString([[-90, 0], [-90, meters * degreesPerMeter]].map((point) => fromLonLat(point)))) // biome-ignore format: points
  expect([1000, 1609.344, 2000].map(formatNorthward)).toEqual(['3280.8 ft', '5279.94 ft', '1.24 miles'])
})

test('supported expressions are computed, and all others return false', () => {
  const { fnc_atan2, fnc_log, fnc_log10, fnc_max, fnc_min, fnc_rand, fnc_randf, fnc_round } = expressions
  expect(Object.keys(expressions)).toHaveLength(180)
  expect(fnc_log10([1000], {})).toBeCloseTo(3)
  expect(fnc_log([8, 2], {})).toBeCloseTo(3)
  expect(fnc_atan2([1, 0], {})).toBe(Math.PI / 2)
  expect([fnc_max([3, 9, 4], {}), fnc_min([3, 9, 4], {}), fnc_round([1.5], {})]).toEqual([9, 3, false])
  const rolls = Array.from({ length: 300 }, () => fnc_rand([1, 6], {}))
  expect([...new Set(rolls)].sort()).toEqual([1, 2, 3, 4, 5, 6])
  expect(fnc_randf([0, 1], {})).toBeLessThan(2)
})
