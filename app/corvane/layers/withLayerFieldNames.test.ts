import { expect, test } from 'vitest'
import withLayerFieldNames from './withLayerFieldNames'

const fields = [
  { name: 'name' },
  { name: 'Kind' },
  { name: 'KIND' },
  { name: 'town.size' },
  { name: 'Name Desc' },
]

test.each<[settings: object, expected: object]>([
  [
    { fieldInfos: [{ fieldName: 'NAME', label: 'NAME' }] },
    { fieldInfos: [{ fieldName: 'name', label: 'NAME' }] },
  ],
  [{ title: '{NAME} of ${Name}, {X}, [NAME]' }, { title: '{name} of ${name}, {X}, [NAME]' }],
  [
    { value: { fields: ['NAME'], normalizeField: 'Town.Size' } },
    { value: { fields: ['name'], normalizeField: 'town.size' } },
  ],
  [
    { expression: '$feature.NAME + $feature["TOWN.SIZE"]' },
    { expression: '$feature.name + $feature["town.size"]' },
  ],
  [{ labelExpression: '"Name" CONCAT [NAME]' }, { labelExpression: '"Name" CONCAT [name]' }],
  [
    { field1: 'NAME', value: 'NAME', stops: [{ label: 'NAME' }] },
    { field1: 'name', value: 'NAME', stops: [{ label: 'NAME' }] },
  ],
  [{ orderByFields: ['NAME DESC'] }, { orderByFields: ['name DESC'] }],
  [
    { popup: { fields: [{ name: 'NAME', alias: 'NAME' }] } },
    { popup: { fields: [{ name: 'name', alias: 'NAME' }] } },
  ],
  [
    { name: 'NAME', prototype: { attributes: { NAME: 'NAME' } } },
    { name: 'NAME', prototype: { attributes: { name: 'NAME' } } },
  ],
])("in %j, only field names change to the layer's spelling", (settings, expected) => {
  const stored = structuredClone(settings)
  expect(withLayerFieldNames(settings, fields)).toEqual(expected)
  expect(settings).toEqual(stored)
})

test('settings with correct or unknown field names are returned unchanged', () => {
  const settings = {
    field1: 'Kind',
    field2: 'KIND',
    field3: 'other',
    fieldName: 'Name Desc',
    featureSet: { fields: ['NAME'] },
    at: new Date(),
  }
  expect(withLayerFieldNames(settings, fields)).toBe(settings)
  expect(withLayerFieldNames({ field: 'NAME' }, undefined)).toEqual({ field: 'NAME' })
})
