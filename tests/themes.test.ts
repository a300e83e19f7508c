/*
 * Switches one running application through a list of themes in the builder and checks in its map
 * frame that the widgets, links and menus are still there and that each style is readable. The
 * page and frame are never reopened, so every step has to wait for the new theme before it looks
 * at anything. Two helpers act inside the frame without clicks, so that an open menu survives. A
 * second, separate test covers forced system colors.
 */
import type { Frame, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import expectReadable from './expectReadable'
import { openApplication, stopDrawing } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const widget = (name: string) => ({ uri: `widgets/${name}/Widget` })
const config = {
  ...town,
  title: 'Our town',
  subtitle: 'and all that is in it',
  links: [{ label: 'Town hall', url: 'https://example.com/' }],
  theme: { name: 'FoldableTheme' },
  map: mapBelowHeader,
  widgetOnScreen: {
    widgets: [
      headerOf('FoldableTheme', { groupSetting: [{ label: 'Talk', type: 'dropDown' }] }),
      { ...widget('ZoomSlider'), position: { left: 300, top: 300 } },
      {
        ...widget('Search'),
        position: { left: 400, top: 10, width: 320 },
        config: { allPlaceholder: 'Find a street' },
      },
    ],
  },
  widgetPool: {
    widgets: [widget('LayerList'), widget('Legend'), { ...widget('Swipe'), label: 'Swipe' }],
    groups: [
      {
        label: 'Talk',
        widgets: [
          widget('samplewidgets/WidgetCommunication/WidgetA'),
          widget('samplewidgets/WidgetCommunication/WidgetB'),
        ],
      },
    ],
  },
}

/**
 * The application starts with FoldableTheme, which comes last here, so each step of the loop
 * really changes the theme.
 */
const themes = [
  'ZavazidOduTheme',
  'BillboardTheme',
  'PlateauTheme',
  'BoxTheme',
  'DartTheme',
  'TabTheme',
  'LaunchpadTheme',
  'DemoTheme',
  'FoldableTheme',
]
/**
 * Themes name their icons by title or by aria-label, so either will do. The :visible part is
 * Playwright's own, so this selector doesn't work in document.querySelector.
 */
const tool = (name: string) =>
  `:is(.icon-node, .title-node, .kesto-widget-onscreen-icon, .kesto-anchorbar-iconitem):is([title="${name}"], [aria-label="${name}"]):visible`

test('every theme shows the same application, and everyone can read all of its styles', async () => {
  const { page, errors } = await openApplication('builder/#look', { config, reducedMotion: 'reduce' })
  const frame = await waitForMapFrame(page)
  await frame.waitForSelector(tool('Layer List'))
  await stopDrawing(frame)
  for (const theme of themes) {
    await page.selectOption('#theme', theme)
    // A stylesheet link is never visible, so wait for it to be attached. Without this, the next
    // checks could still find the previous theme.
    await frame.waitForSelector(`#theme_common_style[href*="/${theme}/"]`, { state: 'attached' })
    await frame.click(tool('Layer List'))
    await frame.waitForSelector('.kesto-panel >> text=Citizen Requests')
    await frame.waitForSelector('.kesto-widget-zoomslider')
    // The search box is there even after a theme whose menu contained it.
    const search = frame.locator('.kesto-widget-search')
    await expect.poll(async () => (await search.boundingBox())?.width).toBeGreaterThanOrEqual(200)
    // An image that is still loading or has failed has a naturalWidth of 0. This runs in the
    // builder page, not in the frame.
    const areShown = `[...document.querySelectorAll('#layouts img')].every(({ naturalWidth }) => naturalWidth)`
    await expect.poll(() => page.evaluate(areShown)).toBe(true)
    expect(await frame.evaluate('_viewerMap.itemId')).toBe('demonstration')
    // The Swipe widget opens without a panel, but not by itself.
    await frame.waitForSelector(tool('Swipe'))
    expect(await frame.$('.kesto-widget-swipe')).toBeNull()
    if (await frame.$('.kesto-widget-header-controller')) {
      await frame.waitForSelector('h1 >> text=Our town')
      await frame.waitForSelector('a >> text=Town hall')
    }
    // Themes with an icon strip show the group as a menu, and the others show its widgets as icons
    // or in a panel.
    const hasMenus = !!(await frame.$('.icon-strip'))
    if (hasMenus) {
      await frame.click(tool('Talk'))
      await frame.waitForSelector('.kesto-drop-menu >> text=Widget B')
    } else {
      // There may be no icon for the group, and then its widgets have to be on the page already.
      const group = await frame.$(tool('Talk'))
      await group?.click()
      await frame.waitForSelector(`${tool('Widget B')}, .kesto-panel :text("Widget B")`)
    }
    await openFromElsewhere(frame, 'Widget B')
    await expectReadable(frame, theme, false)
    // These inputs are in the builder, while the style they stand for is applied and checked in
    // the frame.
    for (const radio of await page.locator('#styles input').all()) {
      // The theme's current style was just checked.
      if (await radio.isChecked()) continue
      const style = await radio.inputValue()
      await changeStyle(frame, theme, style)
      await expectReadable(frame, `${theme}, ${style}`, true)
    }
    // The menu opened above must have stayed open through all style changes.
    expect(await frame.isVisible('.kesto-drop-menu')).toBe(hasMenus)
  }
  // A theme doesn't need texts, so a missing file for them isn't an error.
  expect(errors.filter((text) => !text.includes('404'))).toEqual([])
}, 240_000)

test('icons are visible when the system sets the colors', async () => {
  const { page } = await openApplication('', { config, forcedColors: 'active', colorScheme: 'dark' })
  await page.click(tool('Layer List'))
  await page.waitForSelector('.kesto-panel >> text=Citizen Requests')
  // The selector ends up between single quotes, so it can't contain any itself. The color is that
  // of the ::before element, not of the button.
  const colorOf = (selector: string) =>
    page.evaluate(`getComputedStyle(document.querySelector('${selector}'), '::before').backgroundColor`)
  expect(await colorOf('.kesto-panel button')).toBe('rgb(255, 255, 255)')
})

async function waitForMapFrame(page: Page): Promise<Frame> {
  // Look the frame up again on each poll, because it may not exist yet. Until it does, the result
  // is undefined and polling goes on.
  const frame = () => page.frame({ url: /mode=config/ })
  await expect.poll(() => frame()?.evaluate('globalThis._viewerMap?.loaded')).toBe(true)
  return frame()!
}

/** Opens a widget as another widget would, wherever the theme has it. Here, it is in a group. */
async function openFromElsewhere(frame: Frame, label: string): Promise<void> {
  // The code is a string, so the import is resolved by the page in the frame and not by the test
  // runner. If several elements have the label, the first one visited counts.
  await frame.evaluate(`(async () => {
    const { default: WidgetManager } = await import('kesto/WidgetManager')
    const manager = WidgetManager.getInstance()
    let id
    manager.appConfig.visitElement((element) => element.label === '${label}' && (id ??= element.id))
    await manager.triggerWidgetOpen(id)
  })()`)
}

/** Changes the style like the builder. A click in the builder would close the menu in the frame. */
async function changeStyle(frame: Frame, theme: string, style: string): Promise<void> {
  await frame.evaluate(
    `import('toolkit/topic').then(({ default: topic }) => topic.publish('builder/styleChanged', { name: '${style}' }))`,
  )
  const sheet = `themes/${theme}/styles/${style}/style.css`
  // The href property is an absolute URL, so only its end is compared, such as
  // themes/BoxTheme/styles/default/style.css.
  await frame.waitForFunction(`document.getElementById('theme_current_style')?.href.endsWith('${sheet}')`)
}
