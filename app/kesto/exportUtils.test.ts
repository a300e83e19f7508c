import FeatureSet from 'corvane/tasks/FeatureSet'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import ExportChooser from './controls/ExportChooser'
import catchDownloads from './export/downloads.fixture'
import exportUtils, { type ExportFormat } from './exportUtils'
import freshPage from './testPage'

const restUrl = `${inject('services')}/server/rest/services`
const files = catchDownloads()
const { createDataSource } = exportUtils
let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
  files.length = 0
})

const towns = new FeatureSet({
  fieldAliases: { name: 'Town, village', people: 'People' },
  spatialReference: { wkid: 102100 },
  features: [{ geometry: { x: 1_113_194.9, y: 0 }, attributes: { people: 0, name: 'Null, Island' } }],
})

test('exports features as CSV, JSON, and GeoJSON', async () => {
  const source = createDataSource({ type: 'FeatureSet', data: towns, filename: 'towns' })!
  const write = async (format: ExportFormat) => {
    source.setFormat(format)
    return { text: (await source.getExportString())!, suffix: source.suffix }
  }
  expect(await write('CSV')).toEqual({
    text: '"Town, village",People\r\n"Null, Island",0\r\n',
    suffix: '.csv',
  })
  const json = await write('FeatureSet')
  expect(new FeatureSet(JSON.parse(json.text)).toJson()).toEqual(towns.toJson())
  // GeoJSON needs degrees instead of the map's meters.
  const { text, suffix } = await write('GeoJSON')
  const [feature] = JSON.parse(text).features
  expect(suffix).toBe('.geojson')
  expect(feature.geometry.coordinates).toEqual([expect.closeTo(10, 5), expect.closeTo(0, 9)])
})

test('exports tables only as CSV, with a byte order mark for spreadsheets', async () => {
  const day = { name: 'day', type: 'corvaneFieldTypeDate' }
  const datas = [{ a: 0, b: 'x', day: Number(new Date(2025, 5, 8)) }]
  const data = { fields: ['a', { name: 'b', alias: 'B' }, day], datas }
  const source = createDataSource({ type: 'table', data, filename: 'table' })!
  source.setFormat('CSV')
  expect(await source.getExportString()).toBe('\uFEFFa,B,day\r\n0,x,6/8/2025\r\n')
  source.setFormat('GeoJSON')
  expect([await source.getExportString(), source.suffix]).toEqual(['', '.csv'])
  expect(createDataSource({ type: 'other' as 'table', filename: '' })).toBeNull()
})

test('exports all records of a layer, in the format that was selected when the download started', async () => {
  const url = `${restUrl.replace('/server/', '/switch/late:100/server/')}/Planning/LandAndBuildings/MapServer`
  const { layers } = await (await fetch(`${url}?f=json`)).json()
  const parcels = layers.find(({ name }: { name: string }) => name === 'Parcels').id
  const { count } = await (await fetch(`${url}/${parcels}/query?f=json&returnCountOnly=true`)).json()
  const source = createDataSource({ type: 'FeatureSet', url: `${url}/${parcels}`, filename: 'parcels' })!
  source.setFormat('GeoJSON')
  source.download()
  source.setFormat('CSV')
  source.download()
  await vi.waitUntil(() => files.length === 2)
  const byName = Object.fromEntries(files.map(({ name, text }) => [name, text]))
  expect(JSON.parse(await byName['parcels.geojson']!).features).toHaveLength(count)
  const table = await byName['parcels.csv']!
  expect(table.split('\r\n')).toHaveLength(count + 2)
  // Without the byte order mark, spreadsheets garble the names.
  expect(table).toMatch(/^\uFEFF\w/)
})

test('a failed export creates no file and shows an error', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const source = createDataSource({ type: 'table', url: `${restUrl}/World/MapServer/99`, filename: 'x' })!
  source.setFormat('CSV')
  source.download()
  await vi.waitUntil(() => document.querySelector('.kesto-message'))
  expect(files).toHaveLength(0)
})

test('an empty set creates no CSV file, and a download without a format creates an empty file', async () => {
  const source = createDataSource({ type: 'FeatureSet', data: new FeatureSet(), filename: 'x' })!
  source.download()
  source.setFormat('CSV')
  source.download()
  await vi.waitUntil(() => files.length)
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(files.map(({ name }) => name)).toEqual(['x.txt'])
  expect(await files[0]!.text).toBe('')
})

test('the list of formats opens within the window, and a click downloads the data in that format', async () => {
  const dataSource = createDataSource({ type: 'FeatureSet', data: towns, filename: 'towns' })
  const chooser = new ExportChooser({ dataSource }).placeAt(layout)
  chooser.hide()
  const { domNode } = chooser
  const items = [...domNode.querySelectorAll<HTMLElement>('.export-item')]
  expect(items.map((item) => item.dataset['value'])).toEqual(['CSV', 'FeatureSet', 'GeoJSON'])
  expect(domNode.offsetWidth).toBe(0)

  const showAt = (x: number) => {
    chooser.show(x, 300)
    const { left, right, top, width } = domNode.getBoundingClientRect()
    chooser.hide()
    return { left, right, top, width }
  }
  expect(showAt(10)).toMatchObject({ left: 0, top: 300 })
  expect(showAt(innerWidth - 50).right).toBeCloseTo(innerWidth, 1)
  const { left, width } = showAt(500)
  expect(left).toBeCloseTo(500 - width / 2, 1)

  chooser.show(500, 300)
  document.elementFromPoint(900, 600)!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(domNode.offsetWidth).toBe(0)
  chooser.show(500, 300)
  items[2]!.click()
  expect(domNode.offsetWidth).toBe(0)
  await vi.waitUntil(() => files.length)
  expect(files[0]!.name).toBe('towns.geojson')
})
