import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, runInPage } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const server = '/server/rest/services/Registers/FeatureServer'
const popupInfo = { title: '{NAME}', fieldInfos: [{ fieldName: 'NAME', label: 'Name', visible: true }] }
const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 10, color: [0, 0, 0, 255] }
const widget = (name: string, config?: object) => ({
  id: name,
  uri: `widgets/${name}/Widget`,
  label: name,
  ...(config && { config }),
})

const configFor = (id: number) => {
  const url = `${server}/${id}`
  const unit = { bufferUnit: 'UNIT_METER', routeUnit: 'METERS', distanceUnit: 'meters' }
  const near = { url, baseURL: `${server}/`, layerId: String(id), geometryType: 'corvaneGeometryPoint' }
  const popup = { title: '${NAME}', fields: [{ name: 'KIND', alias: 'Kind' }] }
  const filter = { logicalOperator: 'AND', parts: [], expr: "KIND <> 'x'" }
  return {
    ...town,
    theme: { name: 'FoldableTheme', styles: ['default'] },
    map: { ...mapBelowHeader, itemId: 'registers' },
    widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
    widgetPool: {
      panel: {
        uri: 'themes/FoldableTheme/panels/FoldablePanel/Panel',
        position: { top: 10, right: 10, width: 360 },
      },
      widgets: [
        widget('LayerList'),
        widget('AttributeTable'),
        widget('Query', {
          queries: [{ name: 'Kinds', url, resultsSymbol: symbol, objectIdField: 'OBJECTID', filter, popup }],
        }),
        widget('Chart', {
          charts: [
            {
              name: 'Kinds',
              url,
              mode: 'count',
              categoryField: 'KIND',
              symbol,
              column: { colors: ['#000'] },
            },
          ],
        }),
        widget('Summary', {
          summaryLayer: { id: 'monuments', fields: [{ type: 'MAX', label: 'Visitors', field: 'VISITORS' }] },
          showFeatureCount: true,
        }),
        widget('NearMe', {
          searchLayers: [{ ...near, title: 'Monuments', popupInfo }],
          defaultBufferDistance: 30_000,
          maxBufferDistance: 50_000,
          bufferDistanceUnit: { value: 'meters', label: 'Meters', acronym: 'm', ...unit },
        }),
      ],
    },
  }
}

/** The town's map with one layer from `server`. */
const serveMap = (id: number) => (page: Page) =>
  page.route('**/content/items/registers**', (route) => {
    const layer = { id: 'monuments', title: 'Monuments', layerType: 'OrluneFeatureLayer', popupInfo }
    const webMap = {
      operationalLayers: [{ ...layer, url: `${server}/${id}` }],
      baseMap: { title: 'None', baseMapLayers: [] },
      spatialReference: { wkid: 102100 },
    }
    const extent = [
      [-96.75, 40.78],
      [-96.65, 40.84],
    ]
    const item = { id: 'registers', title: 'Registers', type: 'Web Map', extent }
    return route.fulfill({ json: /registers\/data/.test(route.request().url()) ? webMap : item })
  })

const run = async (page: Page) => {
  await page.getByRole('button', { name: 'Kinds' }).last().click()
  await page.getByRole('button', { name: 'Apply' }).last().click()
}
const locate = async (page: Page) => {
  await page.getByPlaceholder('Find address or place').waitFor()
  await runInPage(
    page,
    `const { default: Point } = await import('corvane/geometry/Point')
    const mapPoint = new Point([-96.7, 40.81], { wkid: 4326 })
    _viewerMap.emit('click', { mapPoint, screenPoint: _viewerMap.toScreen(mapPoint), pointerType: 'touch' })`,
  )
}
const tools: [name: string, steps: ((page: Page) => Promise<void>) | null, completeText: string][] = [
  ['LayerList', null, 'treeitem "Monuments"'],
  ['AttributeTable', null, '2,600 features'],
  ['Query', run, 'Results: 2,600'],
  ['Chart', run, 'row "House 694"'],
  ['Summary', null, 'img "2,600"'],
  ['NearMe', locate, 'button "Miller House'],
]

test.each([
  ['lists no IDs', 1, true],
  ['has lowercase field names', 3, true],
  ['leaves out the IDs of its records', 4, true],
  ['returns only the first records', 5, false],
])('if a server %s, every tool has all records or says that some are missing', async (_, id, isComplete) => {
  const { page } = await openApplication('', { config: configFor(id), serve: serveMap(id) })
  const count = `return _viewerMap.getLayer('monuments')?.graphics.length`
  await expect.poll(() => runInPage(page, count)).toBe(isComplete ? 2600 : 500)
  for (const [name, steps, completeText] of tools) {
    const icon = page.locator(`[settingid="${name}"]`)
    await icon.click()
    await steps?.(page)
    const expectedText = isComplete ? completeText : 'The service returned only part of the results.'
    await expect.poll(() => page.locator('body').ariaSnapshot(), { message: name }).toContain(expectedText)
    if (name === 'NearMe')
      await expect.poll(() => page.locator('.corvaneCTFeatureListItem').count()).toBe(isComplete ? 2600 : 250)
    await icon.click()
  }
})
