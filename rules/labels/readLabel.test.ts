import { expect, test } from 'vitest'
import readLabel, { type LabelClass, labelFields } from './readLabel'

const coded = (...names: string[]) => ({
  type: 'codedValue',
  codedValues: names.map((name, code) => ({ code, name })),
})
const layer = {
  fields: [
    { name: 'BUILT', type: 'corvaneFieldTypeDate' },
    { name: 'STATE', type: 'corvaneFieldTypeInteger', domain: coded('Bad', 'Good') },
    { name: 'OBJECTID', type: 'corvaneFieldTypeOID' },
    { name: 'Width (m)', type: 'corvaneFieldTypeDouble' },
  ],
  typeIdField: 'KIND',
  types: [{ id: 7, name: 'Oak', domains: { STATE: coded('Felled', 'Green') } }],
}
const attributes = {
  BUILT: Date.UTC(1954, 5, 1, 3),
  STATE: 1,
  KIND: 2,
  OBJECTID: 12345,
  PEOPLE: 12345.5,
  YEAR: 1954,
  Größe: 4,
  'Width (m)': 0.5,
  "People's park": 'Yes',
  'Cost ($)': 7,
}
const textOf = (label: LabelClass, extra = {}, language = 'en', timeZone = 'UTC') =>
  readLabel(label, layer, { language, timeZone })({ ...attributes, ...extra }).replace(/[^\S\n\u2028]/g, ' ')

test.each([
  ['[state], {Größe} m', 'Good, 4 m', ['state', 'Größe']],
  ['{Width (m)} [sq. m]', '0.5 [sq. m]', ['Width (m)', 'sq. m']],
  ['"No. " + $feature.OBJECTID + ", " + [state]', 'No. 12345, Good', ['OBJECTID', 'state']],
  ['"No. " CONCAT [KIND]', 'No. 2', ['KIND']],
  ['"[KIND] No. " CONCAT [KIND]', '[KIND] No. 2', ['KIND']],
  ['[Width (m)] CONCAT " m " CONCAT [KIND]', '0.5 m 2', ['Width (m)', 'KIND']],
  [`"$" & [Cost ($)] & [People's park]`, '$7Yes', ['Cost ($)', "People's park"]],
  ["['a', 'b'][$feature.KIND]", '2', ['KIND']],
  [`$feature["People's park"] + ' park'`, 'Yes park', ["People's park"]],
  ['[KIND] CONCAT NEWLINE CONCAT [STATE]', '2\nGood', ['KIND', 'STATE']],
  ['"No. " CONCAT [KIND] CONCAT NEWLINE CONCAT [STATE]', 'No. 2\nGood', ['KIND', 'STATE']],
  ["$feature.STATE + Text.NewLine + $feature['Größe'] + ' m'", 'Good\n4 m', ['STATE', 'Größe']],
  ["Text($feature['PEOPLE'], '#,###')", '12,345.5', ['PEOPLE']],
  ['IIf($feature.KIND == 1, $feature.YEAR, "none")', '', []],
  ['[NOTHING]', '', ['NOTHING']],
])('%s gives the label that its author intended, or none', (expression, text, fields) => {
  for (const label of [{ labelExpression: expression }, { labelExpressionInfo: { expression } }]) {
    expect(textOf(label)).toBe(text)
    expect(labelFields([label])).toEqual(fields)
  }
})

test.each([
  ['[BUILT]', 'en', 'America/Chicago', '5/31/1954 10:00 PM'],
  ['{BUILT}', 'de', 'Europe/Berlin', '1.6.1954 4:00'],
  ['{BUILT}', 'th', 'UTC', '1/6/1954 3:00'],
  ['[PEOPLE] in [YEAR]', 'de', 'UTC', '12.345,5 in 1954'],
])(
  'the values in %s are formatted for the language %s and the time zone %s',
  (labelExpression, language, timeZone, text) => {
    expect(textOf({ labelExpression }, {}, language, timeZone)).toBe(text)
  },
)

test('only features that match the label class get a label, with the names of their subtypes', () => {
  const label = { labelExpression: '[KIND]: [STATE]', where: 'KIND = 7' }
  expect(textOf(label)).toBe('')
  expect(textOf(label, { KIND: 7 })).toBe('Oak: Green')
  expect(labelFields([label])).toContain('KIND')
  const quoted = { ...label, where: '"Width (m)" < 1 AND KIND = 2' }
  expect(textOf(quoted)).toBe('2: Good')
  expect(labelFields([quoted])).toContain('Width (m)')
  expect(labelFields([{ where: `PIPE = '6"' AND KIND = 2 OR PIPE = '8"'` }])).toContain('KIND')
  expect(() => textOf({ ...label, where: 'KIND ==' })).toThrow()
})

test('a very long name is split into a few lines', () => {
  const linesOf = (Größe: string) => textOf({ labelExpression: '[Größe]' }, { Größe }).split('\u2028')
  expect(linesOf('Five '.repeat(12))).toHaveLength(1)
  for (const name of ['Five '.repeat(30), 'W'.repeat(150)]) {
    const lines = linesOf(name)
    expect(lines).toHaveLength(4)
    expect(Math.max(...lines.map(({ length }) => length))).toBeLessThanOrEqual(40)
    expect(lines.join('').replaceAll(' ', '')).toBe(name.replaceAll(' ', ''))
  }
  expect(linesOf('W'.repeat(1000))).toHaveLength(6)
})
