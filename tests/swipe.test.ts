/*
 * Switches the Swipe widget on and off, with the default device and with a phone, and opens the
 * overview map in between. The number of clipped layers and the position of the slider show
 * whether swiping is active.
 */
import { expect, test } from 'vitest'
import { openApplication, phone } from './openPage'
import town from './town'

const config = {
  ...town,
  widgetOnScreen: {
    widgets: [
      {
        uri: 'widgets/Swipe/Widget',
        closeable: true,
        position: { left: 7, top: 7, relativeTo: 'map' },
      },
      { uri: 'widgets/OverviewMap/Widget', position: { right: 0, bottom: 0, relativeTo: 'map' } },
    ],
  },
}

test.each([{}, phone])(
  'a layer can be swiped aside, and the overview map works beside it',
  async (device) => {
    const { page, errors } = await openApplication('', { config, ...device })
    await page.getByRole('button', { name: 'Swipe', exact: true }).click()
    const bar = page.getByRole('slider')
    const layers = page.getByRole('combobox', { name: 'Select the layer you want to swipe' })
    await layers.selectOption('Land and Buildings')
    // Counts the layers whose inline style has a polygon, which is one while a layer is swiped and
    // none after closing.
    const clips = () => page.locator('.ol-layers > [style*="polygon"]').count()
    await expect.poll(clips).toBe(1)
    const before = (await bar.boundingBox())!.x
    await bar.press('Shift+ArrowRight')
    // One press with Shift moves the bar by exactly 50 pixels.
    expect((await bar.boundingBox())!.x).toBe(before + 50)

    await page.getByRole('button', { name: 'Show the overview map' }).click()
    await page.getByTitle('Drag to move the map').waitFor()
    await page.getByRole('button', { name: 'Swipe', exact: true }).click()
    await expect.poll(clips).toBe(0)
    expect(await bar.count()).toBe(0)
    expect(errors).toEqual([])
  },
)
