import { readFileSync } from 'node:fs'
import { expect, inject, test } from 'vitest'
import { openApplication } from './openPage'

const config = JSON.parse(readFileSync(new URL('../app/configs/city.json', import.meta.url), 'utf8'))
config.widgetOnScreen.widgets.length = 1
config.widgetPool.widgets = config.widgetPool.widgets.filter(({ id }: { id: string }) => id === 'edit')
const projectsUrl = `${inject('services')}/server/rest/services/CityProjects/FeatureServer/1/query`

let spotCount = 0

test.each([
  ['de', 'en-US', '1,5', '', 1.5],
  ['de', 'en-US', '1,250', '= 1,2500', 1.25],
  ['fr', 'en-US', '12,5', '', 12.5],
  ['ar', 'de-DE', '١٢٫٥', '', 12.5],
  ['en', 'de-DE', '1.250', '= 1.2500', 1.25],
])(
  'on a page in %s, in a browser in %s, "%s" is stored as the number that the user means',
  async (...args) => {
    const [language, locale, text, note, number] = args
    const { page, errors } = await openApplication(`?locale=${language}`, { config, locale })
    await page.waitForFunction('globalThis._viewerMap?.loaded && _viewerMap.getLayer("requests")?.loaded')
    await page.evaluate(`_viewerMap.centerAndZoom([${-99 - 0.1 * ++spotCount}, 42], 17)`)
    await page.locator('[settingid="edit"]').click()
    await page.getByRole('option', { name: 'New project' }).click()
    for (const [x, y] of [
      [600, 200],
      [700, 200],
      [700, 300],
    ] as const) {
      await page.mouse.click(x, y)
      await page.waitForTimeout(350)
    }
    await page.mouse.dblclick(600, 300)
    const budget = page.getByRole('textbox', { name: /Budget/ })
    await budget.fill(text)
    expect(await budget.locator('~ .message').textContent()).toBe(note)
    await budget.press('Enter')
    const geometry = (await page.evaluate('JSON.stringify(_viewerMap.extent.toJson())')) as string
    const query = new URLSearchParams({
      f: 'json',
      outFields: 'BUDGET',
      geometry,
      geometryType: 'corvaneGeometryEnvelope',
    })
    const stored = async () =>
      (await (await fetch(`${projectsUrl}?${query}`)).json()).features[0]?.attributes.BUDGET
    await expect.poll(stored).toBe(number)
    expect(errors).toEqual([])
  },
)
