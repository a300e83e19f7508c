import { expect, it } from 'vitest'
import { byValue, getClassKey, type Measure, measure, normalizations, rangeOf, rangesIn } from './classes'

it.each<[unknown[], string | undefined, string | undefined]>([
  [['road'], undefined, 'text'],
  [[7], undefined, 'number'],
  [[new Date(7)], undefined, 'number'],
  [[null], undefined, 'nothing'],
  [[undefined], undefined, 'nothing'],
  [['road', null], undefined, 'pair'],
  [['road', null], ';', undefined],
  [[''], undefined, undefined],
])('finds the class of %j with the delimiter %j', (values, delimiter, name) => {
  const named = { road: 'text', 7: 'number', '<Null>': 'nothing', 'road, <Null>': 'pair' }
  const classes = byValue(Object.entries(named).map(([value, name]) => ({ value, name })))
  const attributes = { A: values[0], B: values[1] }
  expect(
    classes.get(getClassKey(['a', 'b', 'c'].slice(0, values.length), { attributes }, delimiter))?.name,
  ).toBe(name)
})

const measureBy = (more: Measure = {}): Measure => ({ field: 'people', ...more })
const { field, log, 'percent-of-total': percent } = normalizations

it.each<[Measure, unknown, number | null]>([
  [measureBy(), '12', 12],
  [measureBy(), '', null],
  [measureBy(), null, null],
  [measureBy({ normalizationType: log }), 1000, 3],
  [measureBy({ normalizationType: log }), 0, null],
  [measureBy({ normalizationType: percent, normalizationTotal: 400 }), 100, 25],
  [measureBy({ normalizationType: percent }), 100, null],
  [measureBy({ normalizationType: field, normalizationField: 'Area' }), 100, 20],
  [measureBy({ normalizationType: field, normalizationField: 'Nothing' }), 100, null],
])('the measure %j turns %j into %j', (options, PEOPLE, value) => {
  expect(measure(options, { attributes: { PEOPLE, AREA: 5 } })).toBe(value)
})

it('puts a value on a border into the lower class, and a value outside all ranges into none', () => {
  const ranges = rangesIn({ minValue: 1, classBreakInfos: [{ classMaxValue: 5 }, { classMaxValue: 9 }] })
  const [first, second] = ranges
  expect([0, 1, 5, 6, 9, 10, null].map((value) => rangeOf(ranges, value))).toEqual([
    ...[undefined, first, first, second],
    ...[second, undefined, undefined],
  ])
  expect(rangeOf(ranges, 5, false)).toBe(second)
})
