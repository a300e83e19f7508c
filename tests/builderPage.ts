import type { Frame, Page } from 'playwright-core'
import { expect } from 'vitest'

/** Returns the application's frame in the given mode, once its map has loaded. */
export async function waitForMapFrame(page: Page, mode: 'config' | 'preview' = 'config'): Promise<Frame> {
  const frame = () => page.frame({ url: new RegExp(`mode=${mode}`) })
  await expect.poll(() => frame()?.evaluate('globalThis._viewerMap?.loaded')).toBe(true)
  return frame()!
}

/** Opens another application in an open builder, as if from the author's file. Discards changes. */
export async function openFile(page: Page, config: object): Promise<void> {
  const oldFrame = page.frame({ url: /mode=/ })!
  const accept = (dialog: { accept(): Promise<void> }) => void dialog.accept()
  page.on('dialog', accept)
  await page.setInputFiles('#file', {
    name: 'config.json',
    mimeType: 'application/json',
    buffer: Buffer.from(JSON.stringify(config)),
  })
  await expect.poll(() => oldFrame.isDetached()).toBe(true)
  page.off('dialog', accept)
}

/** Opens the settings page that a button in the list leads to, and confirms it without changes. */
export async function confirmSettings(page: Page, key: string): Promise<void> {
  const dialog = page.frameLocator('#application').locator('.kesto-popup:not([inert])')
  await page.click(`[data-key="${key}"]`)
  await dialog.waitFor()
  await expect.poll(() => dialog.locator('[aria-busy=true]').count(), { message: key }).toBe(0)
  await dialog.locator('.kesto-btn:visible', { hasText: 'OK' }).click()
  await dialog.waitFor({ state: 'detached' })
}

/** Downloads the configuration as the author would. */
export async function save(page: Page) {
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('#download')])
  const text = await (await download.createReadStream()).toArray()
  return JSON.parse(Buffer.concat(text).toString())
}
