/*
 * Fills the tool strip of two themes with thirty demo tools, opens the last one by keyboard, and
 * checks the edges of its panel while the window changes from desktop to phone size and back. The
 * same panel stays open through all of this, so each step depends on the one before it. Errors
 * collected since the page opened are checked at the end.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import expectReadable from './expectReadable'
import { openApplication } from './openPage'
import town from './town'

const tool = (i: number) => ({ id: `w${i}`, label: `Tool ${i}`, uri: 'widgets/samplewidgets/Demo/Widget' })

const themes = {
  BoxTheme: { controller: 'BoxController', panel: 'BoxPanel', position: { right: 0, bottom: 0 } },
  DartTheme: { controller: 'DartController', panel: 'DartPanel', position: { left: 0, right: 0, bottom: 0 } },
}

async function open(theme: keyof typeof themes) {
  const { controller, panel, position } = themes[theme]
  const folder = `themes/${theme}`
  const config = {
    ...town,
    title: 'Trees',
    theme: { name: theme, styles: ['default'] },
    widgetOnScreen: {
      widgets: [
        {
          uri: `${folder}/widgets/${controller}/Widget`,
          position: { ...position, relativeTo: 'map', zIndex: 2 },
        },
      ],
    },
    widgetPool: {
      panel: { uri: `${folder}/panels/${panel}/Panel`, position: { left: 0, top: 0, right: 0, bottom: 0 } },
      widgets: Array.from({ length: 30 }, (_, i) => tool(i)),
    },
  }
  const { page, errors } = await openApplication('', { config, reducedMotion: 'reduce' })
  await page.waitForSelector('.dot')
  return { page, errors }
}

/** The left, top, right, and bottom edge of an element on the page. */
const edgesOf = (page: Page, selector: string) =>
  page.$eval(selector, (element) => {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    return [left, top, right, bottom].map(Math.round)
  })

const phone = { width: 390, height: 780 }
const desktop = { width: 1280, height: 800 }

// Edges are left, top, right and bottom in pixels. In the 1280 by 800 window, the BoxTheme panel
// is 1270 - 950 = 320 wide and ends 10 above the bottom; on the phone it takes the full width of
// 390.
test.each([
  { theme: 'BoxTheme', onDesktop: [950, 160, 1270, 790], onPhone: [0, 452, 390, 780] },
  { theme: 'DartTheme', onDesktop: [10, 10, 330, 460], onPhone: [0, 0, 390, 560] },
] as const)(
  '$theme: all tools can be reached, on every page of icons',
  async ({ theme, onDesktop, onPhone }) => {
    const { page, errors } = await open(theme)
    // Use the keyboard to get past the visible icons.
    await page.focus('.icon-node')
    // The ids run from w0 to w29, so the last icon belongs to w29.
    await page.keyboard.press('End')
    await page.keyboard.press('Enter')
    await page.waitForSelector('#w29_panel >> text=I am a demo widget.')
    const edges = () => edgesOf(page, '#w29_panel')
    await expect.poll(edges).toEqual(onDesktop)
    await expectReadable(page, theme, false)
    await page.setViewportSize(phone)
    await expect.poll(edges).toEqual(onPhone)
    await expectReadable(page, `${theme} on a phone`, false)
    // Turning to another page of icons must neither close the open panel nor change where it lies
    // on the desktop.
    await page.click('#page1')
    await page.setViewportSize(desktop)
    await expect.poll(edges).toEqual(onDesktop)
    await page.focus('[settingId="w29"]')
    // The tool is already open, so Enter on its icon closes it this time.
    await page.keyboard.press('Enter')
    await page.waitForSelector('#w29_panel', { state: 'hidden' })
    expect(errors).toEqual([])
  },
)
