import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import serveMovedLayer, { layerUrl } from './movedLayer'
import { openApplication, runInPage } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const pointSymbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 10, color: [0, 0, 0, 255] }
const widget = (name: string, config?: object) => ({
  id: name,
  uri: `widgets/${name}/Widget`,
  label: name,
  ...(config && { config }),
})
const config = {
  ...town,
  theme: { name: 'FoldableTheme', styles: ['default'] },
  map: { ...mapBelowHeader, itemId: 'moved' },
  widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
  widgetPool: {
    panel: {
      uri: 'themes/FoldableTheme/panels/FoldablePanel/Panel',
      position: { top: 10, right: 10, width: 360 },
    },
    widgets: [
      widget('LayerList'),
      widget('Legend'),
      widget('AttributeTable'),
      widget('Query', {
        queries: [
          {
            name: 'Mills',
            url: layerUrl,
            resultsSymbol: pointSymbol,
            objectIdField: 'OBJECTID',
            filter: { logicalOperator: 'AND', parts: [], expr: "KIND = 'm'" },
            popup: {
              title: '${NAME}',
              fields: [
                { name: 'KIND', alias: 'Kind' },
                { name: 'VISITORS', alias: 'Visitors' },
                { name: 'NOTES', alias: 'Notes' },
              ],
            },
          },
        ],
      }),
      widget('Search', {
        sources: [
          { type: 'query', url: layerUrl, name: 'Sights', searchFields: ['NAME'], displayField: 'NAME' },
        ],
      }),
      widget('Chart', {
        charts: [
          {
            name: 'Visitors',
            url: layerUrl,
            mode: 'category',
            categoryField: 'KIND',
            valueFields: ['VISITORS'],
            operation: 'sum',
            symbol: pointSymbol,
            column: { colors: ['#000000'] },
          },
        ],
      }),
      widget('Summary', {
        summaryLayer: { id: 'sights', fields: [{ type: 'SUM', label: 'Visitors', field: 'VISITORS' }] },
        showFeatureCount: true,
      }),
      widget('Edit', {
        editor: {
          layerInfos: [
            {
              featureLayer: { id: 'sights' },
              fieldInfos: [
                { fieldName: 'NAME', label: 'Name', isEditable: true, visible: true },
                { fieldName: 'VISITORS', label: 'Visitors', isEditable: true, visible: true },
                { fieldName: 'NOTES', label: 'Notes', isEditable: true, visible: true },
              ],
            },
          ],
        },
      }),
      widget('Print'),
    ],
  },
}

type Steps = (page: Page) => Promise<unknown>

const press = (page: Page, name: string) => page.getByRole('button', { name }).last().click()
const icon = (page: Page, name: string) => page.locator(`[settingid="${name}"]`)
const runTask = (task: string) => async (page: Page) => {
  await press(page, task)
  await press(page, 'Apply')
}
const clickMill: Steps = async (page) => {
  const [x, y] = await runInPage<[number, number]>(
    page,
    `const { x, y } = _viewerMap.toScreen(_viewerMap.getLayer('sights').getFeature(1).geometry)
    return [x, y + ${mapBelowHeader.position.top}]`,
  )
  await page.mouse.click(x, y)
}
const search: Steps = async (page) => {
  // If a pop-up opens while a panel is still closing, the search results stay open.
  await expect.poll(() => page.locator('.kesto-panel:visible').count()).toBe(0)
  await page.getByRole('combobox').fill('l')
  await page.keyboard.press('Enter')
  await page.getByText('Show search results for').click()
}
const edit: Steps = async (page) => {
  await page.getByRole('option', { name: 'Sight' }).waitFor()
  await clickMill(page)
  await page.getByRole('textbox', { name: 'Visitors' }).fill('11')
}

const tools: [name: string, steps: Steps | null, texts: string[]][] = [
  ['LayerList', null, ['treeitem "Sights"']],
  ['Legend', null, ['heading "Sights"', 'Mills Halls']],
  ['Summary', null, ['img "3"', 'img "119"']],
  ['Query', runTask('Mills'), ['Results: 2', 'Kind: Mill', 'Visitors: 9', 'Wet in spring Ask']],
  ['Chart', runTask('Visitors'), ['row "Hall 10"', 'row "Mill 109"']],
  ['Search', search, ['Old Mill', 'Town Hall', 'visitors 9']],
  ['Edit', edit, ['row "Name Old Mill"', 'row "Notes Wet in spring Ask for the key"']],
]

test('after a layer was moved to another database, every tool works with it as before', async () => {
  let records: object[] = []
  const serve = async (page: Page) => {
    records = await serveMovedLayer(page)
  }
  const { page, errors } = await openApplication('', { config, serve })
  const expectText = (text: string, message: string) =>
    expect.poll(() => page.locator('body').ariaSnapshot(), { message }).toContain(text)
  // Records arrive in several parts, in any order.
  const colors = `return _viewerMap.getLayer('sights')?.graphics
    .toSorted((a, b) => a.attributes.objectid - b.attributes.objectid)
    .map((graphic) => graphic.getLayer()._getSymbol(graphic).color.toHex())`
  await expect.poll(() => runInPage(page, colors)).toEqual(['#ff0000', '#0000ff', '#ff0000'])

  for (const [name, steps, texts] of tools) {
    await icon(page, name).click()
    await steps?.(page)
    for (const text of texts) await expectText(text, name)
    await icon(page, name).click()
  }
  await expect.poll(() => records[0]).toMatchObject({ visitors: 11, notes: 'Wet in spring\nAsk for the key' })
  const popup = page.getByRole('dialog').getByRole('row')
  const openPopup = async () => {
    await clickMill(page)
    await page.waitForTimeout(500)
    return popup.allInnerTexts()
  }
  const values = ['Old Mill', 'Mill', '11.0', '1900', 'Wet in spring\nAsk for the key']
  const labels = ['Name', 'Kind', 'Visitors', 'Built', 'Notes']
  await expect.poll(openPopup).toEqual(labels.map((label, index) => `${label}\t${values[index]}`))

  await icon(page, 'AttributeTable').click()
  await expectText('row "Old Mill Mill 11.0 1900 Wet in spring ↵ Ask for the key"', 'table')
  await page.getByRole('columnheader', { name: 'Visitors' }).click()
  await press(page, 'Options')
  await page.getByRole('menuitem', { name: 'Export All to CSV' }).click()
  const download = page.waitForEvent('download')
  await press(page, 'OK')
  const rows = readFileSync(await (await download).path(), 'utf8').split('\r\n')
  expect(rows.slice(0, 3)).toEqual([
    '\ufeffname,kind,visitors,built,notes',
    'Town Hall,Hall,10,2000,',
    'Old Mill,Mill,11,1900,"Wet in spring\nAsk for the key"',
  ])
  await icon(page, 'AttributeTable').click()

  await icon(page, 'Print').click()
  await page.getByRole('textbox', { name: 'Map Title' }).fill('Sights')
  const printing = page.waitForRequest((request) => !!request.postData()?.includes('Web_Map_as_JSON'))
  await page.locator('.kesto-widget-print').getByRole('button', { name: 'Print' }).click()
  const sheet = new URLSearchParams((await printing).postData()!).get('Web_Map_as_JSON')!
  const [{ title, layerDefinition }] = JSON.parse(sheet).operationalLayers
  expect([title, layerDefinition.drawingInfo.renderer.field1]).toEqual(['Sights', 'kind'])
  expect(errors).toEqual([])
})
