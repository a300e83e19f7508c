import { expect, test } from 'vitest'
import lineOfJSONError from './lineOfJSONError'

test.each([
  ['{\n  "a": 1,\n  "b": ,\n  "c": 2\n}', 3],
  ['{\n  "a": [1, "x\\"y", { "z": -1.5e3 }]\n  "b": true\n}', 3],
  ['{\n  "a": [1, 2},\n  "b": 3\n}', 2],
  ['{\n  "a": 1,\n}', 3],
  ['{\n  "a": "open\n}', 2],
  ['[1,\n2]\nand more', 3],
  ['{\n  "a": {\n', 3],
  ['<html>', 1],
])('%j stops being valid on line %i', (text, line) => {
  expect(() => JSON.parse(text)).toThrow()
  expect(lineOfJSONError(text)).toBe(line)
})
