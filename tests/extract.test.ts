import { readFile } from 'node:fs/promises'
import { strFromU8, unzipSync } from 'fflate'
import type { Download, Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { openApplication } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const config = {
  ...town,
  appId: 'mapping-application',
  title: 'Data to Take Along',
  theme: { name: 'FoldableTheme' },
  map: { ...mapBelowHeader, itemId: 'every-kind' },
  widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
  widgetPool: {
    panel: {
      uri: 'themes/FoldableTheme/panels/FoldablePanel/Panel',
      position: { right: 10, top: 10, width: 360 },
    },
    widgets: [{ id: 'analysis', uri: 'widgets/Analysis/Widget', label: 'Analysis' }],
  },
}

async function save(page: Page, link: string): Promise<Download> {
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('link', { name: link }).first().click(),
  ])
  return download
}

test('after signing in, a user extracts data, and can download it right away and later from the portal', async () => {
  const { page, errors } = await openApplication('', { config })
  const { username, password } = inject('accounts').publisher
  const [signIn] = await Promise.all([page.waitForEvent('popup'), page.getByText('Sign In').first().click()])
  await signIn.fill('input[name="username"]', username)
  await signIn.fill('input[name="password"]', password)
  await signIn.press('input[name="password"]', 'Enter')
  await page.getByText('Sign Out').waitFor()

  await page.getByRole('button', { name: 'Analysis' }).click()
  await page.getByRole('button', { name: 'Extract Data', exact: true }).click()
  const title = `Counts ${Date.now()}`
  await page.getByRole('textbox', { name: 'Result name' }).fill(title)
  await page.getByRole('button', { name: 'Run Analysis' }).click()
  const file = await save(page, 'Download')
  expect(file.suggestedFilename()).toBe('Layers.zip')
  const archive = unzipSync(await readFile(await file.path()))
  expect(strFromU8(archive['Bicycle Counts.csv']!)).toContain('LONGITUDE')

  const [item] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('link', { name: title }).click(),
  ])
  expect(await readFile(await (await save(item, 'Download')).path())).toEqual(
    await readFile(await file.path()),
  )
  await item.getByRole('link', { name: 'My Content' }).click()
  expect((await save(item, `Download: ${title}`)).suggestedFilename()).toBe('Layers.zip')

  // Only the item's owner can download the file. Others are asked to sign in.
  const url = new URL(
    (await item.getByRole('link', { name: `Download: ${title}` }).getAttribute('href')) ?? '',
    item.url(),
  )
  const response = await fetch(url)
  expect(response.url).toContain('/oauth2/authorize')
  expect(response.headers.get('content-disposition')).toBeNull()
  expect(errors).toEqual([])
})
