import Point from 'corvane/geometry/Point'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import CorvaneMap from 'corvane/map'
import SpatialReference from 'corvane/SpatialReference'
import catchDownloads from 'kesto/export/downloads.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type DarUzuzurConfig from './DarUzuzurConfig'
import { addedFields } from './makeLayer'
import type Widget from './Widget'

const services = inject('services')
const districts = {
  id: 'districts.0',
  label: 'Districts',
  url: `${services}/server/rest/services/Districts/MapServer/0`,
  fields: [
    { fieldName: 'NAME', label: 'District' },
    { fieldName: 'DISTRICT_NO', label: 'No, of district' },
  ],
}

async function open(changes: Partial<DarUzuzurConfig> = {}): Promise<Widget> {
  const map = await openWebMap('districts')
  return openWidget<Widget>('DarUzuzur', { map, config: { enrichLayers: [districts], ...changes } })
}

const downtown = '40.8136,-96.7026'
const countryside = '40.8136,-96.9'
const toCsv = (...rows: string[]) => `${rows.join('\r\n')}\r\n`
const button = (name: string | RegExp) => page.getByRole('button', { name })
const selectFile = (text: string | Uint8Array<ArrayBuffer>, name = 'places.csv') =>
  userEvent.upload(document.querySelector('input[type=file]')!, new File([text], name))

/** Returns whether the browser may handle the file itself. */
function drop(target: HTMLElement, text: string): boolean {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File([text], 'Places.CSV'))
  return target.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
}

async function expectMessage(text: string): Promise<void> {
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(text)
  await userEvent.click(button('OK'))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

test('a file dropped anywhere is exported with its original texts, and the district of each row', async () => {
  const files = catchDownloads()
  await open()
  drop(
    document.body,
    toCsv(
      'ID,"Name, first",NAME,Lat,Lon,Empty',
      `007,"Ann ""B""\r\nSmith",1.50,${downtown},`,
      'x,Bob,,nowhere,1,',
      `12345678901234567890,,2,${countryside},late`,
    ),
  )
  await expect.element(page.getByText('2/2 processed, 1 enriched against Districts')).toBeVisible()
  await userEvent.click(button('1 record had errors'))
  await expect.element(page.getByRole('listitem').last()).toHaveTextContent(/Row 3 has an issue: .*nowhere/)
  await userEvent.click(button('Download'))
  await expect.poll(() => files[0]?.name).toBe('CSVExport.csv')
  expect(await files[0]!.text).toBe(
    `\uFEFF${toCsv(
      'Row Number,ID,"Name, first",NAME,Lat,Lon,Empty,Within area,GLProcessed,District,"No, of district"',
      `1,007,"Ann ""B""\r\nSmith",1.50,${downtown},,Yes,,Downtown,1`,
      `3,12345678901234567890,,2,${countryside},late,No,,,`,
    )}`,
  )
})

test('a layer is queried at its current URL on the map', async () => {
  await open({ enrichLayers: [{ ...districts, url: `${services}/old/0` }] })
  await selectFile(toCsv('Lat,Lon', downtown))
  await expect.element(page.getByText('1/1 processed, 1 enriched against Districts')).toBeVisible()
})

test('tools that have already read the points learn that the districts have been found', async () => {
  const { map } = await open()
  const onEditsComplete = vi.fn()
  map.on('layer-add', ({ layer }) => (layer as FeatureLayer).on('edits-complete', onEditsComplete))
  await selectFile(toCsv('Lat,Lon', downtown))
  await expect.poll(() => onEditsComplete.mock.calls.length).toBe(1)
})

test('if two of these tools are open, a file goes to the one that it is dropped on', async () => {
  const [first, second] = [await open(), await open()]
  drop(second.domNode, toCsv('Lat,Lon', downtown))
  await expect.poll(() => second.featureLayer?.graphics).toHaveLength(1)
  expect(first.featureLayer).toBe(null)
})

test('a file that is dropped on a field of another tool is left to it', async () => {
  await open()
  const field = document.createElement('input')
  field.type = 'file'
  document.body.append(field)
  expect(drop(field, toCsv('Lat,Lon', downtown))).toBe(true)
  field.remove()
})

test('added columns are in the order of the layers, even if two of these have a field with the same name', () => {
  const layer = (...names: string[]) => ({
    ...districts,
    fields: names.map((fieldName) => ({ fieldName, label: `${fieldName} of ${names.length}` })),
  })
  const config = {
    enrichLayers: [layer('NAME', 'NUMBER'), layer('SIZE', 'NAME', 'OWNER')],
  } as DarUzuzurConfig
  const labels = addedFields(config).map(({ label }) => label)
  expect(labels).toEqual(['NAME of 2', 'NUMBER of 2', 'SIZE of 3', 'NAME of 3', 'OWNER of 3'])
})

test('a field that is called like a column of the result gets its own column', async () => {
  const widget = await open({ intersectField: 'NAME' })
  await selectFile(toCsv('Lat,Lon', downtown))
  await expect
    .poll(() => widget.featureLayer?.graphics[0]?.attributes)
    .toMatchObject({ NAME: 'Yes', 'NAME District': 'Downtown' })
})

test('the user can select the columns with the coordinates if their titles are unknown', async () => {
  const widget = await open()
  await selectFile(toCsv('Hochwert;Rechtswert', '40,8136;-96,7026'))
  await expectMessage('Location fields are invalid')
  await userEvent.selectOptions(page.getByLabelText('latitude'), 'Hochwert')
  expect(widget.featureLayer).toBe(null)
  await userEvent.selectOptions(page.getByLabelText('longitude'), 'Rechtswert')
  await expect.element(page.getByText('1/1 processed, 1 enriched')).toBeVisible()
  expect(widget.featureLayer!.graphics[0]!.attributes).toMatchObject({
    Hochwert: 40.8136,
    NAME: 'Downtown',
  })
})

test.each([';', '\t'])(
  'German column titles are recognized, even with %j as the separator',
  async (separator) => {
    const widget = await open()
    await selectFile(toCsv(`Breite${separator}Laenge`, `40,8136${separator}-96,7026`))
    await expect.poll(() => widget.featureLayer?.graphics).toHaveLength(1)
  },
)

test.each([
  ['places.txt', 'Lat,Lon\n1,2', 'Only comma delimited files'],
  ['a.csv', 'PK\x03\x04\x14\0\x06\0,\n1,2\n', 'Only comma delimited files'],
  ['a.csv', '\n', 'No content in the file'],
  ['a.csv', 'Lat,Lon\r\n\r\n\r\n', 'does not contain any records'],
  ['a.csv', 'Lat,Lon\n1,2\n3,4\n5,6', 'no more than 2 records'],
  ['a.csv', 'Lat,Lon\n1,"2', 'row 2 has an unclosed quotation mark'],
])('the file %s with the content %j is refused: %s', async (name, text, message) => {
  await open({ maxRowCount: '2' })
  await selectFile(text, name)
  await expectMessage(message)
  await expect.element(button('Select a CSV')).toBeEnabled()
})

test('if the service limits its response, all points still get their areas', async () => {
  const originalFetch = globalThis.fetch
  const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
    const response = await originalFetch(url, options)
    if (!String(url).includes('/0/query')) return response
    const { features, ...rest } = await response.json()
    return Response.json({
      ...rest,
      features: features.slice(0, 1),
      exceededTransferLimit: features.length > 1,
    })
  })
  const widget = await open()
  await selectFile(toCsv('Lat,Lon', downtown, '40.8136,-96.7146'))
  await expect.element(page.getByText('2/2 processed, 2 enriched')).toBeVisible()
  fetchSpy.mockRestore()
  expect(widget.featureLayer!.graphics.map(({ attributes }) => attributes['NAME'])).toEqual([
    'Downtown',
    'Haymarket',
  ])
})

test('points are located and looked up correctly on a map in another coordinate system', async () => {
  const spatialReference = new SpatialReference(32614)
  const map = new CorvaneMap(freshPage(), { center: new Point(-97, 41, 4326), zoom: 6, spatialReference })
  map.loadNow()
  await expect.poll(() => map.loaded).toBe(true)
  await openWidget<Widget>('DarUzuzur', { map, config: { enrichLayers: [districts] } })
  await selectFile(toCsv('Lat,Lon', downtown, '40.8136,-96.7146'))
  await expect.element(page.getByText('2/2 processed, 2 enriched')).toBeVisible()
  await expect.poll(() => map.extent.getWidth()).toBeLessThan(10_000)
  const { x, y } = map.extent.getCenter()
  expect([Math.round(x / 1000), Math.round(y / 1000)]).toEqual([693, 4521])
})

test('Clear stops a lookup, and late responses have no effect', async () => {
  const waitForResponses = trackRequests()
  const widget = await open({
    enrichLayers: [
      { ...districts, id: 'late', url: districts.url.replace('/server/', '/switch/late:800/server/') },
    ],
  })
  await selectFile(toCsv('Lat,Lon', downtown))
  await userEvent.click(button('Clear'))
  await expect.element(button('Select a CSV')).toBeEnabled()
  expect(widget.map.getLayer('csvLayer')).toBeFalsy()
  await userEvent.click(page.getByLabelText('Only Plot Points'))
  await selectFile(toCsv('Lat,Lon', 'x,y'))
  await expect.element(page.getByText('0/1 records have been located')).toBeVisible()
  await expect.element(button('Select a CSV')).toBeEnabled()
  await waitForResponses()
  expect(widget.featureLayer!.graphics).toEqual([])
  await expect.element(button('Download')).not.toBeInTheDocument()
})
