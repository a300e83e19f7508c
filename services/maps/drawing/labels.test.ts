import { createCanvas } from '@napi-rs/canvas'
import { expect, test } from 'vitest'
import { fontText } from './fonts'
import { labelFields, textOf } from './Labels'
import { ownNotation, readWording } from './valueText'

const fields = [
  { name: 'BUILT', type: 'corvaneFieldTypeDate' },
  { name: 'STATE', type: 'corvaneFieldTypeInteger', codedValues: [{ code: 1, name: 'Good' }] },
  { name: 'OBJECTID', type: 'corvaneFieldTypeOID' },
]
const attributes = {
  BUILT: Date.UTC(1954, 5, 1, 3),
  STATE: 1,
  OBJECTID: 12345,
  PEOPLE: 12345.5,
  YEAR: 1954,
  Größe: 4,
}

test.each([
  ['[BUILT]', 'en', 'America/Chicago', '5/31/1954 10:00 PM'],
  ['{BUILT}', 'de', 'Europe/Berlin', '1.6.1954 4:00'],
  ['[PEOPLE] in [YEAR]', 'de', 'UTC', '12.345,5 in 1954'],
  ['"No. " + $feature.OBJECTID + ", " + [state]', 'en', 'UTC', 'No. 12345, Good'],
  ['[PEOPLE]', 'nonsense!', 'Nowhere', '12,345.5'],
  ['[NOTHING]', 'en', 'UTC', ''],
  ["$feature.Größe + ' m'", 'en', 'UTC', '4 m'],
  ["Text($feature['PEOPLE'], '#,###')", 'en', 'UTC', '12,345.5'],
  ['IIf($feature.STATE == 1, $feature.YEAR, "new")', 'en', 'UTC', ''],
])('%s reads in %s, %s', (labelExpression, language, timeZone, text) => {
  const label = { labelExpression, fields, wording: readWording({ language, timeZone }) }
  expect(textOf(label, attributes).replace(/\s/g, ' ')).toBe(text)
})

test.each([
  ['1,234.50', '1.234,50'],
  ['-1500', '-1500'],
  ['More than 1,000', 'More than 1,000'],
  ['0070.5', '0070.5'],
  ['12345678901234567.8', '12345678901234567.8'],
])('what a service writes as %s reads in German as %s', (text, own) => {
  expect(ownNotation(text, readWording({ language: 'de' }))).toBe(own)
})

test('a label names the fields that it reads', () => {
  expect(labelFields({ labelExpression: '[A] + $feature.B + {C}' })).toEqual(['A', 'B', 'C'])
})

test.each(['東京', '國国', '서울', 'שם', 'سم', 'กข', 'Жя', 'Ωδ', 'ŁếØ'])(
  'there are letters for %s',
  (letters) => {
    const pictures = [...letters].map((letter) => {
      const context = createCanvas(40, 40).getContext('2d')
      context.font = fontText({ size: 24, bold: true })
      context.fillText(letter, 5, 30)
      return context.getImageData(0, 0, 40, 40).data.join()
    })
    // Boxes would be alike.
    expect(new Set(pictures).size).toBe(pictures.length)
  },
)
