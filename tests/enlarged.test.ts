import { expect, test } from 'vitest'
import { waitForMapFrame } from './builderPage'
import { openApplication } from './openPage'

/** What is left of 1280 by 1024 pixels when the page is zoomed to 400%. */
const viewport = { width: 320, height: 256 }

test.each(['charts', 'density', 'incident'])(
  'on a page that is zoomed in very far, the tools of %s are large enough to read',
  async (name) => {
    const { page } = await openApplication(`?config=configs/${name}.json`, {
      viewport,
      reducedMotion: 'reduce',
    })
    await page.locator('[title="Layer List"]:visible').first().click()
    const isLargeEnough = () =>
      page.evaluate(() => {
        const { width = 0, height = 0 } =
          document
            .querySelector('.kesto-widget-layerList')
            ?.closest('.kesto-panel')
            ?.getBoundingClientRect() ?? {}
        return width >= 240 && height >= 100
      })
    await expect.poll(isLargeEnough).toBe(true)
  },
)

test('on a page that is zoomed in very far, the mouse wheel reaches every tab of an incident', async () => {
  const { page } = await openApplication('?config=configs/incident.json', { viewport })
  await page.locator('[title="Incident Analysis"]:visible').first().click()
  await page.locator('.kesto-incident > .tabs').hover()
  await page.mouse.wheel(0, 1000)
  const isVisible = () =>
    page
      .getByRole('tab')
      .last()
      .evaluate((tab) => tab.getBoundingClientRect().right <= 320)
  await expect.poll(isVisible).toBe(true)
})

test('on a page that is zoomed in very far, the builder scrolls to a settings page and back', async () => {
  const { page } = await openApplication('builder/?config=configs/charts.json#tools', { viewport })
  const application = await waitForMapFrame(page)
  const button = page.locator('#widgets .settings').first()
  await button.click()
  const dialog = application.locator('.kesto-popup:not([inert])')
  await dialog.waitFor()
  const top = (selector: string) =>
    page
      .locator(selector)
      .first()
      .evaluate((node) => node.getBoundingClientRect().top)
  await expect.poll(() => top('#stage')).toBeLessThan(40)
  await dialog.locator('.kesto-btn:visible', { hasText: 'Cancel' }).click()
  await expect.poll(() => top('#widgets .settings')).toBeLessThan(viewport.height)
  expect(await top('#widgets .settings')).toBeGreaterThan(0)
})
