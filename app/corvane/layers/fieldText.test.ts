import { expect, test } from 'vitest'
import fieldText, { type DescribedFields, formatFor, linkedText, numberTexts } from './fieldText'

const coded = (...names: string[]) => ({
  type: 'codedValue',
  codedValues: names.map((name, code) => ({ code, name })),
})
const tree: DescribedFields = {
  fields: [
    { name: 'OBJECTID', type: 'corvaneFieldTypeOID' },
    { name: 'KIND', type: 'corvaneFieldTypeSmallInteger' },
    { name: 'STATE', type: 'corvaneFieldTypeInteger', domain: coded('Dead', 'Alive') },
    { name: 'LEAVES', type: 'corvaneFieldTypeInteger', domain: coded('None', 'Green') },
    { name: 'PLANTED', type: 'corvaneFieldTypeDate' },
    { name: 'PEOPLE', type: 'corvaneFieldTypeInteger' },
    { name: 'YEAR_BUILT', type: 'corvaneFieldTypeInteger' },
    { name: 'PLANTED_IN', type: 'corvaneFieldTypeSmallInteger' },
  ],
  typeIdField: 'KIND',
  types: [
    { id: 4, name: 'Conifer', domains: { LEAVES: coded('Bare', 'Needles'), STATE: { type: 'inherited' } } },
  ],
}
const noon = Date.UTC(2020, 4, 17, 16)

test.each([
  ['an ID, without separators', 'OBJECTID', 1234567, undefined, '1234567'],
  ['a subtype as its name', 'KIND', 4, undefined, 'Conifer'],
  ["a field that differs from the subtype's only in case", 'Kind', 'old', undefined, 'old'],
  ['a code as its name', 'STATE', '1', undefined, 'Alive'],
  ['a code as its name in the subtype', 'LEAVES', 1, undefined, 'Needles'],
  ['a code without a name', 'STATE', 9, undefined, '9'],
  ['a date with a time', 'PLANTED', noon, undefined, '5/17/2020 12:00 PM'],
  ['a date in the requested format', 'PLANTED', noon, { dateFormat: 'longMonthDayYear' }, 'May 17, 2020'],
  ['a date that is stored as text', 'PLANTED', '2009-01-01', { dateFormat: 'shortDate' }, '1/1/2009'],
  ['a date in German notation', 'OTHER', '01.02.2025', { dateFormat: 'shortDate' }, '2/1/2025'],
  ['a text with only a year', 'OTHER', '2009', { dateFormat: 'shortDate' }, '2009'],
  ['a text that is not a date', 'OTHER', 'ca 5', { dateFormat: 'shortDate' }, 'ca 5'],
  ['a date at midnight, without the time', 'PLANTED', noon - 12 * 3_600_000, undefined, '5/17/2020'],
  ['a date before 1970 as text', 'PLANTED', '-495000000000', { dateFormat: 'shortDate' }, '4/25/1954'],
  ['a large number', 'PEOPLE', 3990456, undefined, '3,990,456'],
  ['a year, without separators', 'YEAR_BUILT', 1990, undefined, '1990'],
  ['a small integer that may be a year', 'PLANTED_IN', 1990, undefined, '1990'],
  ['a number that is not a year', 'PEOPLE', 1255, undefined, '1,255'],
  ['a number in the requested format', 'PEOPLE', 3990456, { places: 1, digitSeparator: false }, '3990456.0'],
  ['a placeholder for a missing value', 'PEOPLE', -1.7976931348623157e308, { places: 1 }, '-1.8E308'],
  ['null as an empty string', 'PEOPLE', null, undefined, ''],
  ['zero', 'PEOPLE', 0, undefined, '0'],
  ['a field that has no description', 'OTHER', 'as it is', undefined, 'as it is'],
])('formats %s', (_, name, value, format, text) => {
  const attributes = { KIND: 4, [name]: value }
  expect(fieldText(attributes, name, tree, format).replace('\u202f', ' ')).toBe(text)
})

test('numbers in the same list are formatted alike', () => {
  const small = { type: 'corvaneFieldTypeSmallInteger' }
  expect(formatFor([1950, null, 2000], small)).toEqual({ digitSeparator: false })
  expect(formatFor([1255, 13029], small)).toEqual({ digitSeparator: true })
  expect(numberTexts([1950, 2000])).toEqual(['1950', '2000'])
  expect(numberTexts([0, 5000, 12500])).toEqual(['0', '5,000', '12,500'])
})

test('a URL becomes a link, and a script stays text', () => {
  expect(linkedText('https://example.org/?a=1&b=2')).toMatch(
    /^<a href="https:\/\/example.org\/\?a=1&amp;b=2" /,
  )
  for (const text of ['javascript:alert(1)', 'see https://example.org', '<b>bold</b>'])
    expect(linkedText(text)).not.toContain('<')
})
