import { expect, test } from 'vitest'
import type Database from '../database/Database'
import { objectId, text } from '../database/fields'
import Catalog from './Catalog'
import findMissingColumns from './findMissingColumns'
import { uniqueValues } from './symbols'

test('titles and symbols that use a missing column are reported, with the columns that exist', () => {
  const fields = [objectId, text('Grosse', 'Größe')]
  const layersNamedBy = (displayField: string) => [
    {
      id: 0,
      name: 'Benches',
      type: 'Feature Layer' as const,
      fields,
      displayField,
      renderer: uniqueValues(displayField, []),
    },
  ]
  const common = { name: 'Benches', description: '', kinds: [] }
  const services = [
    { ...common, layers: layersNamedBy('Größe') },
    { ...common, hosted: true, layers: layersNamedBy('Grosse') },
  ]
  const url = 'http://localhost/server/rest/services/Benches/FeatureServer/0'
  const layer = (title: string) => ({ id: title, url, popupInfo: { title } })
  const otherLayer = { ...layer('{station}'), url: 'http://localhost/files/counts.csv' }
  const maps = [{ id: 'benches', layers: [layer('Bench {Grosse}'), layer('{name}'), otherLayer] }]
  expect(findMissingColumns(new Catalog(services, {} as Database), maps)).toEqual([
    'The displayField of "Benches" in the service "Benches" uses "Größe", which isn\'t a column. The columns are OBJECTID, Grosse.',
    'The renderer of "Benches" in the service "Benches" uses "Größe", which isn\'t a column. The columns are OBJECTID, Grosse.',
    'The pop-up title of "{name}" in the map "benches" uses "name", which isn\'t a column. The columns are OBJECTID, Grosse.',
  ])
})
