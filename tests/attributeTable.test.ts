import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'

test('an attribute table opens from the layer list, sorts, hides a column, selects and exports rows, and shows related records', async () => {
  const { page, errors } = await openApplication('?itemid=demonstration')
  await page.getByRole('button', { name: 'Layer List', exact: true }).click()
  await page.getByRole('button', { name: 'Citizen Requests', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Open Attribute Table' }).click()
  const grid = page.getByRole('grid', { name: 'Citizen Requests' })
  await grid.getByRole('gridcell').first().waitFor()

  await grid.getByRole('columnheader', { name: 'Reported on' }).click()
  await page.getByRole('button', { name: 'Options' }).click()
  await page.getByRole('menuitem', { name: 'Show/Hide Columns' }).click()
  await page.getByRole('checkbox', { name: 'Status' }).click()
  await page.keyboard.press('Escape')
  await expect.poll(() => grid.getByRole('columnheader', { name: 'Status' }).count()).toBe(0)

  await grid.getByRole('row').nth(1).click()
  await grid
    .getByRole('row')
    .nth(3)
    .click({ modifiers: ['Shift'] })
  const areHighlighted = `return _viewerMap.graphicsLayerIds.some((id) => _viewerMap.getLayer(id).graphics.length === 3)`
  await expect.poll(() => runInPage(page, areHighlighted)).toBe(true)

  await page.getByRole('button', { name: 'Options' }).click()
  await page.getByRole('menuitem', { name: 'Export Selected to CSV' }).click()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'OK', exact: true }).click()
  const lines = readFileSync(await (await download).path(), 'utf8')
    .trim()
    .split('\r\n')
  expect([lines.length, lines[0]!.includes('Status')]).toEqual([4, false])

  await page.getByRole('button', { name: 'Options' }).click()
  await page.getByRole('menuitem', { name: 'Show Related Records' }).click()
  await page.getByRole('tab', { name: 'Comments', selected: true }).waitFor()
  expect(errors).toEqual([])
})

test('on a phone, the attribute table replaces the layer list that it was opened from', async () => {
  const { page, errors } = await openApplication('?itemid=monuments', phone)
  await page.getByRole('button', { name: 'Layer List', exact: true }).tap()
  await page.getByRole('button', { name: 'Monuments', exact: true }).tap()
  await page.getByRole('menuitem', { name: 'Open Attribute Table' }).tap()
  // Playwright only taps what nothing else covers.
  await page.getByRole('gridcell', { name: 'Prairie House' }).first().tap()
  await page.getByText('1 selected').waitFor()
  expect(errors).toEqual([])
})
