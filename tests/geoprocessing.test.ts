import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import shapefile, { utm14 } from '../services/formats/shapefile.fixture'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

const fees = ['PARCEL_NO,FEE', '1709-008,5', '1610-007,15', '1724-008,25', 'nowhere,3'].join('\n')

/** Draws a rectangle on the map, and waits until it is in `layer`. */
async function drawBox(page: Page, layer: string, [left, top]: number[], [right, bottom]: number[]) {
  await page.locator('.extent-icon').click()
  await page.mouse.move(left!, top!)
  await page.mouse.down()
  await page.mouse.move(right!, bottom!, { steps: 3 })
  await page.mouse.up()
  await expect
    .poll(() => runInPage(page, `return _viewerMap.getLayer('${layer}').graphics.length`))
    .toBeGreaterThan(0)
}

async function confirm(page: Page, text: string) {
  const message = page.getByRole('alertdialog').filter({ hasText: text })
  await message.getByRole('button', { name: 'OK' }).click()
}

/** The widget's layers on the map, starting with the lowest. */
const layersOf = (page: Page, id: string) =>
  runInPage<string[]>(page, `return _viewerMap.graphicsLayerIds.filter((name) => name.startsWith('${id}'))`)

test('a tool shows the rows of an uploaded file on the map, and running it again replaces them', async () => {
  const { page, errors } = await openApplication('?config=configs/planning.json')
  await page.getByRole('button', { name: 'Put a Table on the Map' }).click()
  const form = page.locator('.kesto-widget-geoprocessing')
  const execute = form.getByRole('button', { name: 'Execute' })
  await execute.click()
  await confirm(page, 'Table file is required.')

  await form.locator('[type=file]').setInputFiles({
    name: 'fees.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from(fees),
  })
  await confirm(page, 'File upload success!')
  await drawBox(page, 'tableArea', [180, 240], [420, 420])
  await execute.click()
  const matchedRows = form.locator('.output-node', { hasText: 'Rows with a place' })
  await matchedRows.getByText('2', { exact: true }).waitFor()
  await form.getByText('Rows without a matching place: 1.').waitFor()
  await form.getByText('The result is drawn on the map.').waitFor()
  await expect.poll(() => layersOf(page, 'table')).toEqual(['tableArea', 'tableJoined'])

  const leftOver = form.locator('.output-node', { hasText: 'Rows without a place' })
  await leftOver.getByText('nowhere').waitFor()
  await leftOver.getByRole('button', { name: 'Export' }).click()
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('menuitem', { name: /CSV/ }).click(),
  ])
  expect(download.suggestedFilename()).toBe('Left_Over.csv')
  expect(await readFile(await download.path(), 'utf8')).toBe('\uFEFFPARCEL_NO,FEE\r\nnowhere,3\r\n')

  await form.getByRole('tab', { name: 'Input' }).click()
  await form.getByRole('button', { name: 'Clear' }).click()
  await execute.click()
  await matchedRows.getByText('3', { exact: true }).waitFor()
  await expect.poll(() => layersOf(page, 'table')).toEqual(['tableArea', 'tableJoined'])
  expect(errors).toEqual([])
})

test('a long job shows its progress, ends on the server when it is canceled, and says why it failed', async () => {
  const service = '/server/rest/services/Planning/Reports/GPServer'
  const polygons = { geometryType: 'corvaneGeometryPolygon' }
  const area = { name: 'Area', label: 'Area', dataType: 'GPFeatureRecordSetLayer', defaultValue: polygons }
  const widget = (id: string, left: number, inputParams: object[]) => ({
    id,
    label: id,
    uri: 'widgets/Geoprocessing/Widget',
    position: { left, top: 7, relativeTo: 'map' },
    config: { taskUrl: `${service}/${id}`, inputParams },
  })
  const config = {
    ...town,
    widgetOnScreen: {
      panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
      widgets: [
        widget('CheckSpacing', 60, []),
        widget('RateNoise', 120, [{ ...area, featureSetMode: 'draw' }]),
      ],
    },
    widgetPool: {},
  }
  const { page, requestedUrls } = await openApplication('', { config })
  const open = (name: string) => page.getByRole('button', { name }).click()
  const execute = page.getByRole('button', { name: 'Execute' })
  await open('CheckSpacing')
  await execute.click()
  await page.getByText(/^Checked 0 of \d+ blocks/).waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('Canceled').waitFor()
  const job = requestedUrls.find((url) => /jobs\/\w+\?/.test(url))!
  await expect
    .poll(async () => (await (await fetch(new URL(job, inject('services')))).json()).jobStatus)
    .toBe('corvaneJobCancelled')

  await page.getByRole('button', { name: 'Close' }).first().click()
  await open('RateNoise')
  await drawBox(page, 'RateNoiseArea', [700, 300], [800, 400])
  await execute.click()
  await page.getByText(/^Streets in the area: \d/).waitFor()
  await page.getByText(/measurements for .* can't be read/).waitFor()
  await page.getByRole('tab', { name: 'Input' }).click()
  expect(await execute.getAttribute('aria-disabled')).toBe('false')
})

test('an uploaded shapefile stays on the map until it is cleared, and a message names a missing file', async () => {
  const placesParameter = {
    name: 'Places',
    label: 'Places',
    dataType: 'GPFeatureRecordSetLayer',
    required: true,
  }
  const config = {
    taskUrl: '/server/rest/services/Planning/Analysis/GPServer/FindNearest',
    isSynchronous: true,
    inputParams: [{ ...placesParameter, featureSetMode: 'file' }],
    outputParams: [{ name: 'Distances', label: 'Distances', dataType: 'GPRecordSet', visible: true }],
  }
  const { page } = await openApplication('', {
    config: {
      ...town,
      widgetOnScreen: {
        panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
        widgets: [
          { id: 'a', label: 'Nearest', uri: 'widgets/Geoprocessing/Widget', position: { left: 60 }, config },
        ],
      },
      widgetPool: {},
    },
  })
  await page.getByRole('button', { name: 'Nearest' }).click()
  const upload = (without: string[]) =>
    page.locator('[type=file]').setInputFiles({
      name: 'stops.zip',
      mimeType: 'application/zip',
      buffer: Buffer.from(
        shapefile({
          points: [[693_600, 4_520_800]],
          names: [Buffer.from('Stop')],
          reference: utm14,
          without,
        }),
      ),
    })
  await upload(['dbf'])
  await confirm(page, '.dbf')
  await upload([])
  const clear = page.getByRole('button', { name: 'Clear' })
  await clear.waitFor()
  await page.getByRole('button', { name: 'Execute' }).click()
  await page.getByText('Bus and tram stops').first().waitFor()
  await page.getByRole('tab', { name: 'Input' }).click()
  const count = () => runInPage<number>(page, 'return _viewerMap.graphicsLayerIds.length')
  const before = await count()
  await clear.click()
  expect(await count()).toBe(before - 1)
  await page.getByRole('button', { name: 'Execute' }).click()
  await confirm(page, 'Places is required.')
})

test('a phone has room for the form and the map', async () => {
  const { page } = await openApplication('?config=configs/planning.json', phone)
  await page.getByRole('button', { name: 'What’s Nearby' }).tap()
  await drawBox(page, 'nearbyArea', [120, 200], [160, 230])
  await page.getByRole('button', { name: 'Execute' }).tap()
  await page.locator('.output-node', { hasText: 'Summary' }).waitFor()
  await expect.poll(() => layersOf(page, 'nearby')).toEqual(['nearbyReach', 'nearbyArea', 'nearbyFound'])
})
