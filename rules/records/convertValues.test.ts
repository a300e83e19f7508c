import { expect, test } from 'vitest'
import convertValues from './convertValues'
import type { RecordJson } from './keys'

const fields = Object.entries({
  id: 'OID',
  count: 'Integer',
  size: 'Double',
  built: 'Date',
  code: 'String',
  key: 'GlobalID',
}).map(([name, type]) => ({ name, type: `corvaneFieldType${type}` }))

test('text values become numbers and dates if their fields have these types', () => {
  const texts = { id: '7', count: '-12', size: '1.5e3', built: '1700000000000', code: '007', key: '12' }
  const odd = { id: '08', count: 'many', size: ' ', built: '2024-02-29T12:00:00Z', code: null }
  const long = { id: '9', count: '9007199254740993', size: 'NaN', built: '' }
  const day = { id: 10, built: '2025-06-01' }
  const early = { id: 11, built: '-3600000' }
  const features: RecordJson[] = [texts, odd, long, day, early].map((attributes) => ({ attributes }))
  expect(convertValues([...features, {}], fields).map(({ attributes }) => attributes)).toEqual([
    { id: 7, count: -12, size: 1500, built: 1_700_000_000_000, code: '007', key: '12' },
    { id: 8, count: 'many', size: null, built: Date.UTC(2024, 1, 29, 12), code: null },
    { id: 9, count: '9007199254740993', size: null, built: null },
    { id: 10, built: new Date(2025, 5, 1).getTime() },
    { id: 11, built: -3_600_000 },
    {},
  ])
  expect(texts.count).toBe('-12')
})

test('features that need no conversion are returned as they are', () => {
  const features = [{ attributes: { id: 1, count: null, size: 0, code: '1' } }]
  expect(convertValues(features, fields)).toBe(features)
  expect(convertValues(features, undefined)).toBe(features)
})
