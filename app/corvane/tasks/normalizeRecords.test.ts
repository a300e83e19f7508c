import { expect, it } from 'vitest'
import normalizeRecords, { cacheDescription, relatedUrl } from './normalizeRecords'

const field = (name: string, type = 'OID') => ({ name, type: `corvaneFieldType${type}` })
const createResponse = (key: string, ids: number[], options = {}) => ({
  objectIdFieldName: key,
  fields: [field(key), field('NAME', 'String')],
  features: ids.map((id) => ({ attributes: { [key]: id, NAME: 'Oak' } })),
  ...options,
})

it('the ID field has the name from the description, whatever the response calls it', () => {
  cacheDescription('/small/0', { objectIdField: 'objectid', fields: [field('objectid')] })
  cacheDescription('/secret/0', { fields: [field('NAME', 'String')] })
  const getKeys = (url: string, response = createResponse('FID', [7])) =>
    normalizeRecords(response, url).features.map(({ attributes }) => Object.entries(attributes!)[0])
  expect(getKeys('/small/0', createResponse('OBJECTID', [7]))).toEqual([['objectid', 7]])
  expect(getKeys('/small/0')).toEqual([['objectid', 7]])
  expect(getKeys('/secret/0/?token=1')).toEqual([['OBJECTID', 7]])
  expect(getKeys('/unknown/0')).toEqual([['FID', 7]])
})

it('fields have the names from the description, preferably with the same capitalization', () => {
  cacheDescription('/trees/0', { fields: ['id', 'name', 'Height', 'HEIGHT'].map((name) => field(name)) })
  const values = { ID: 7, NAME: 'Oak', HEIGHT: 12, Crown: 3 }
  const fields = Object.keys(values).map((name) => field(name, 'String'))
  const response = {
    displayFieldName: 'NAME',
    fields,
    features: [{ attributes: values }, { attributes: null }],
  }
  expect(normalizeRecords(response, '/trees/0')).toMatchObject({
    displayFieldName: 'name',
    fields: [{ name: 'id' }, { name: 'name' }, { name: 'HEIGHT' }, { name: 'Crown' }],
    features: [{ attributes: { id: 7, name: 'Oak', HEIGHT: 12, Crown: 3 } }, { attributes: {} }],
  })
})

it('values have the types from the description, whatever the response says', () => {
  cacheDescription('/texts/0', { fields: [field('HEIGHT', 'Integer'), field('PLANTED', 'Date')] })
  const features = [{ attributes: { Height: '12', Planted: '1974-07-27T10:00:00Z' } }]
  const values = { HEIGHT: 12, PLANTED: Date.UTC(1974, 6, 27, 10) }
  for (const fields of [undefined, ['Height', 'Planted'].map((name) => field(name, 'String'))])
    expect(normalizeRecords({ fields, features }, '/texts/0').features[0]!.attributes).toMatchObject(values)
})

it('records without IDs get unique ones, and the same ones when they are read again', () => {
  cacheDescription('/nameless/0', { fields: [field('NAME', 'String')] })
  const trees = ['Oak', 'Ash', 'Oak'].map((NAME) => ({ attributes: { NAME } }))
  const read = (features = trees) => {
    const response = normalizeRecords(createResponse('OBJECTID', [], { features }), '/nameless/0')
    // The service doesn't know these IDs, so nothing may request them.
    expect(response.objectIdFieldName).toBeUndefined()
    return response.features.map(({ attributes }) => attributes!['OBJECTID'])
  }
  const ids = read()
  expect(new Set(ids).size).toBe(3)
  expect(read(trees.toReversed())).toEqual([ids[0], ids[1], ids[2]])
})

it.each([
  ['/districts/10', '/districts/12'],
  ['/districts/10/', '/districts/12'],
  ['/districts/10?token=a/b', '/districts/12?token=a/b'],
  ['/districts/10/?f=html&token=1', '/districts/12?f=html&token=1'],
  ['/districts/10#a/b', '/districts/12#a/b'],
])('the records related to %s are at %s', (url, related) => {
  const relationships = [{ id: 2, relatedTableId: 12 }]
  cacheDescription('/districts/10', { fields: [field('NAME', 'String')], relationships })
  expect([relatedUrl(url, 2), relatedUrl(url, 3)]).toEqual([related, ''])
})
