import { expect, test } from 'vitest'
import labelText, { labelFields } from './labelText'

const attributes = { NAME: 'Oak', Größe: 4, KIND: 1 }

test.each([
  ['[name], {Größe} m', 'Oak, 4 m', ['name', 'Größe']],
  ['"No. " CONCAT [KIND]', 'No. 1', ['KIND']],
  ["$feature.NAME + Text.NewLine + $feature['Größe'] + ' m'", 'Oak\n4 m', ['NAME', 'Größe']],
  ['Upper($feature.NAME)', 'Oak', ['NAME']],
  ['IIf($feature.KIND == 1, $feature.NAME, "none")', '', []],
])('%s reads as its author meant it, or not at all', (expression, text, fields) => {
  const label = { labelExpressionInfo: { expression } }
  expect(labelText(label, attributes, {})).toBe(text)
  expect(labelFields([label])).toEqual(fields)
})
