import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { reusePage, runInPage } from './openPage'
import simulateFailure, { failures } from './simulateFailure'
import town, { headerOf } from './town'

const config = {
  ...town,
  theme: { name: 'FoldableTheme', styles: ['default'] },
  widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
  widgetPool: {
    panel: {
      uri: 'themes/FoldableTheme/panels/FoldablePanel/Panel',
      position: { top: 10, right: 10, width: 360 },
    },
    widgets: [{ id: 'print', uri: 'widgets/Print/Widget', label: 'Print', openAtStart: true }],
  },
}
const taskUrl = /Export%20Web%20Map%20Task\/execute/

const openNext = reusePage()

async function open() {
  const { page, errors } = await openNext(config)
  const form = page.locator('.kesto-widget-print')
  await form.getByRole('button', { name: 'Advanced' }).waitFor()
  const print = () => form.getByRole('button', { name: 'Print', exact: true }).click()
  return { page, errors, form, print, entry: form.getByRole('listitem').last() }
}

/** Draws a polygon at the center of the map. It exists only on this page, not in a service. */
const draw = (page: Page) =>
  runInPage(
    page,
    `const { default: Graphic } = await import('corvane/graphic')
    const { default: Polygon } = await import('corvane/geometry/Polygon')
    const { default: SimpleFillSymbol } = await import('corvane/symbols/SimpleFillSymbol')
    const { xmin, ymin, xmax, ymax, spatialReference } = _viewerMap.extent.expand(0.3)
    const ring = [[xmin, ymin], [xmin, ymax], [xmax, ymax], [xmax, ymin], [xmin, ymin]]
    const symbol = new SimpleFillSymbol({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 0, 255, 255] })
    _viewerMap.graphics.add(new Graphic(new Polygon({ rings: [ring], spatialReference }), symbol))`,
  )

test('a map with drawings can be printed by keyboard, in the selected format and layout', async () => {
  const { page, errors, form, entry } = await open()
  await draw(page)
  await form.getByLabel('Layout').selectOption('MAP_ONLY')
  await form.getByLabel('Format').selectOption('PNG32')
  await form.getByLabel('Format').press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  const link = entry.getByRole('link')
  await link.waitFor()
  const color = await page.evaluate(
    async (url) => {
      const image = Object.assign(new Image(), { src: url })
      await image.decode()
      const canvas = new OffscreenCanvas(image.width, image.height)
      const context = canvas.getContext('2d')!
      context.drawImage(image, 0, 0)
      return [image.width, image.height, ...context.getImageData(335, 250, 1, 1).data]
    },
    (await link.getAttribute('href'))!,
  )
  expect(color).toEqual([670, 500, 255, 0, 255, 255])

  await form.getByLabel('Layout').selectOption('A4 Landscape')
  await form.getByLabel('Format').selectOption('PDF')
  await form.getByRole('textbox', { name: 'Map Title' }).fill('Trees & <b>more</b>')
  await page.keyboard.press('Enter')
  const sheet = form.getByRole('link', { name: '2. Trees & <b>more</b>' })
  const file = await page.request.get((await sheet.getAttribute('href'))!)
  expect((await file.body()).subarray(0, 5).toString()).toBe('%PDF-')
  expect(errors).toEqual([])
})

test('the widget says why a print failed, and keeps what was entered', async () => {
  const { page, form, print, entry } = await open()
  const title = form.getByRole('textbox', { name: 'Map Title' })
  await title.fill('For the wall')
  await form.getByRole('button', { name: 'Advanced' }).click()
  const scale = page.getByRole('textbox', { name: 'Force scale' })
  await scale.fill('2500')
  await page.keyboard.press('Escape')
  await page.clock.install()
  for (const failure of failures) {
    const stopFailure = await simulateFailure(page, taskUrl, failure)
    await print()
    if (failure === 'silence') {
      await entry.getByRole('progressbar', { name: 'Creating Print' }).waitFor()
      await page.clock.fastForward(301_000)
    }
    await entry.getByText('Error, try again').waitFor()
    expect(await entry.locator('.reason').innerText()).toMatch(/^.*(server|service|respond).*\.$/)
    await stopFailure()
  }
  await print()
  await entry.getByRole('link', { name: 'For the wall' }).waitFor()
  await form.getByRole('button', { name: 'Advanced' }).click()
  expect([await title.inputValue(), await scale.inputValue()]).toEqual(['For the wall', '2500'])
  await page.keyboard.press('Escape')
  await form.getByRole('button', { name: 'Clear Prints' }).click()
  expect(await form.getByRole('listitem').count()).toBe(0)
})
