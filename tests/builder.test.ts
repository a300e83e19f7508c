import { expect, test } from 'vitest'
import { openApplication } from './openPage'

test('the builder changes the running application, and keeps what was changed', async () => {
  const { page, errors } = await openApplication('builder/')
  const application = page.frameLocator('#application')
  await application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]').click()
  await application.locator('text=some configuration text').waitFor()

  await page.click('#widgets li:has-text("Demo") button')
  const field = application.locator('.kesto-widget-demo-setting input')
  await field.fill('<b>mine</b>')
  await application.locator('.kesto-popup .kesto-btn:visible >> text=OK').click()
  // The panel was open, so it is open again, with the new configuration.
  await application.locator('text=This is configurable..[<b>mine</b>]').waitFor()

  await page.selectOption('#style', 'red')
  const titleColour = () =>
    application
      .locator('html')
      .evaluate((root) => getComputedStyle(root).getPropertyValue('--kesto-title-background'))
  await expect.poll(titleColour).toBe('#e83428')

  await page.selectOption('#layout', 'layout3')
  const icon = application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]')
  await expect.poll(async () => (await icon.boundingBox())!.x).toBeGreaterThan(1000)

  await page.uncheck('#widgets li:has-text("Widget A") input')
  await application
    .locator('.kesto-widget-onscreen-icon[data-widget-name="WidgetA"]')
    .waitFor({ state: 'detached' })

  const [download] = await Promise.all([page.waitForEvent('download'), page.click('#download')])
  const text = await (await download.createReadStream()).toArray()
  const saved = JSON.parse(Buffer.concat(text).toString())
  expect(saved.theme.styles[0]).toBe('red')
  expect(saved.widgetOnScreen.widgets[0]).toMatchObject({ config: { configText: '<b>mine</b>' } })
  expect(saved.widgetOnScreen.widgets[0]).not.toHaveProperty('manifest')
  expect(saved.widgetOnScreen.widgets[1].visible).toBe(false)

  await page.click('#preview')
  await application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]').waitFor()
  expect(errors).toEqual([])
})
