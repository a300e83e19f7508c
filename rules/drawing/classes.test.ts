import { expect, it } from 'vitest'
import { byValue, className, type Measure, measure, normalizations, rangeOf, rangesIn } from './classes'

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
    classes.get(className(['a', 'b', 'c'].slice(0, values.length), { attributes }, delimiter))?.name,
  ).toBe(name)
})

const of = (more: Measure = {}): Measure => ({ field: 'people', ...more })
const { field, log, 'percent-of-total': share } = normalizations

it.each<[Measure, unknown, number | null]>([
  [of(), '12', 12],
  [of(), '', null],
  [of(), null, null],
  [of({ normalizationType: log }), 1000, 3],
  [of({ normalizationType: log }), 0, null],
  [of({ normalizationType: share, normalizationTotal: 400 }), 100, 25],
  [of({ normalizationType: share }), 100, null],
  [of({ normalizationType: field, normalizationField: 'Area' }), 100, 20],
  [of({ normalizationType: field, normalizationField: 'Nothing' }), 100, null],
])('the measure %j turns %j into %j', (by, PEOPLE, value) => {
  expect(measure(by, { attributes: { PEOPLE, AREA: 5 } })).toBe(value)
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
