import type { BrowserContextOptions, Frame, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import application from '../app/config.json'
import control from '../app/configs/control.json'
import { frameWithMap } from './builderPage'
import { configure, inPage, leaveMapBlank, openApplication, phone, stopDrawing } from './openPage'

const themes = [
  'FoldableTheme',
  'ZavazidOduTheme',
  'PlateauTheme',
  'BillboardTheme',
  'TabTheme',
  'LaunchpadTheme',
  'BoxTheme',
  'DartTheme',
  'DemoTheme',
]
const tools = [
  'Layer List',
  'Legend',
  'Basemap Gallery',
  'Bookmark',
  'Measurement',
  'Draw',
  'Swipe',
  'Print',
  'About',
]
/** It has its corner in every layout, and opens without a panel. */
const summary = control.widgetPool.widgets[0] as { label: string; config: { layerInfos: object[] } }
const layerInfos = ['land_0', 'land_1', 'cities_1'].map((id) => ({ ...summary.config.layerInfos.at(-1), id }))
const pool = application.widgetPool
const withSummary = {
  ...application,
  widgetPool: {
    ...pool,
    widgets: [
      ...pool.widgets,
      { ...summary, openAtStart: false, index: 7, config: { ...summary.config, layerInfos } },
    ],
  },
}
/** Where a panel ends counts here, not its way there, nor the map. */
const still = { reducedMotion: 'reduce', serve: leaveMapBlank } as const
/** What each kind of page is looked at in: a desktop's is made smaller, a phone, with its browser's bars, is turned. */
const devices: [BrowserContextOptions, ...{ width: number; height: number }[]][] = [
  [{}, { width: 1366, height: 768 }, { width: 768, height: 1024 }],
  [phone, { width: 390, height: 660 }, { width: 667, height: 300 }],
]
/** `LAYOUTS=all`, or the name of a theme, has each tool opened in every layout, which takes twice as long. */
const { LAYOUTS: thorough = '' } = process.env
const isThorough = themes.includes(thorough) || thorough === 'all'
const timeout = isThorough ? 1_800_000 : 570_000
const isReady = `globalThis._viewerMap?.loaded && document.querySelector('.corvaneScalebarLine')
  && !document.querySelector('#kesto-layout-manager > .kesto-loading-shelter')`

/** What can be used or has to be read, but lies out of the page or under something else. */
const hidden = `(() => {
  const [unpainted] = document.adoptedStyleSheets
  unpainted.disabled = true
  const parts = '#map_root ~ button, #map_root ~ * button, #map_root ~ * input, #kesto-layout-manager > :not(#map) button, #kesto-layout-manager > :not(#map) input'
  const texts = '.kesto-widget-scalebar, .kesto-widget-coordinate, .corvane-attribution'
  const nameOf = (node) => node.ariaLabel || node.title || node.textContent.trim().replace(/\\s+/g, ' ').slice(0, 30) || node.className
  const found = [...document.querySelectorAll(parts + ', ' + texts)].flatMap((node) => {
    if (!node.checkVisibility({ visibilityProperty: true, opacityProperty: true }) || node.closest('[inert]')) return []
    const { left, top, width, height } = node.getBoundingClientRect()
    if (width < 4 || height < 4) return []
    const [x, y] = [left + width / 2, top + height / 2]
    // What its own panel has scrolled away is reached by scrolling.
    for (let box = node.parentElement; box && box.id !== 'map'; box = box.parentElement) {
      const { left, top, right, bottom } = box.getBoundingClientRect()
      const isClipped = x <= left || x >= right || y <= top || y >= bottom
      if (isClipped && getComputedStyle(box).overflow !== 'visible') return []
    }
    const isText = node.matches(texts)
    // The line of a swipe is thin, and goes where one wants it.
    const passed = '.corvane-map, [role=slider]:is(.vertical, .horizontal, .scope)'
    const above = document.elementsFromPoint(x, y).find((other) => !isText || !other.closest(passed))
    if (!above && isText && x > 0 && y > 0 && x < innerWidth && y < innerHeight) return []
    const isFree = above && (node.contains(above) || above.contains(node) || above.closest('label')?.control === node)
    return isFree ? [] : [nameOf(node) + ' under ' + (above ? nameOf(above) : 'the edge')]
  })
  unpainted.disabled = false
  return found
})()`

test('in every layout of every theme, nothing covers what can be used, whatever is open', {
  timeout,
}, async () => {
  const { page: builder } = await openApplication('builder/#look', { ...still, config: withSummary })
  const frame = await frameWithMap(builder)
  await stopDrawing(frame)
  const found: string[] = []
  /** The devices, which take one application after the other. */
  const pages: Page[] = []
  for (const theme of themes.includes(thorough) ? [thorough] : themes) {
    await builder.selectOption('#theme', theme)
    await builder.locator(`#layouts img[src*="/${theme}/"]`).first().waitFor()
    const layouts = await builder
      .locator('#layouts input')
      .evaluateAll((nodes) => nodes.map((node) => (node as HTMLInputElement).value))
    for (const layout of layouts) {
      const config = await layOut(builder, frame, layout)
      await Promise.all(
        devices.map(async ([options, ...sizes], index) => {
          const look = async (page: Page, tool = '') => {
            for (const size of sizes) {
              await page.setViewportSize(size)
              const at = `${theme}, ${layout}, ${size.width}: ${tool}`
              // What is on its way has a moment to arrive.
              const covered = async () => ((await page.evaluate(hidden)) as string[]).map((text) => at + text)
              await expect
                .poll(covered, { interval: 250 })
                .toEqual([])
                .catch(async () => found.push(...(await covered())))
            }
            // What is opened next is seen first as it opened, before the page has another size.
            sizes.reverse()
          }
          const isFirst = layout === 'default'
          const fresh = isFirst && (await openApplication('', { ...still, ...options, config })).page
          // A visitor meets a theme on a fresh page.
          if (fresh) {
            await getReady(fresh)
            await look(fresh)
          }
          const page = (pages[index] ??= fresh as Page)
          if (page !== fresh) {
            if (fresh) await fresh.context().close()
            await configure(page, config)
            await getReady(page)
            if (!fresh) await look(page)
          }
          // The other layouts open the same panels in nearly the same places.
          const isWhole = isFirst || isThorough
          for (const tool of [...(isWhole ? tools : []), summary.label]) {
            await openTool(page, tool)
            await look(page, `${tool} open, `)
          }
        }),
      )
    }
  }
  expect(found).toEqual([])
})

async function getReady(page: Page): Promise<void> {
  await page.waitForFunction(isReady)
  await stopDrawing(page)
}

/** The application as the builder lays it out and would save it. */
async function layOut(page: Page, frame: Frame, layout: string): Promise<object> {
  await frame.evaluate(`import('toolkit/topic').then(({ default: topic }) => {
    globalThis.laidOut = new Promise((resolve) => topic.subscribe('appConfigChanged', resolve))
  })`)
  // Also the one that a new theme begins with.
  await page.locator(`#layouts input[value="${layout}"]`).dispatchEvent('change')
  return frame.evaluate('laidOut.then((config) => config.getCleanConfig())')
}

/** Alone, wherever the theme keeps it; some have no place for all tools. */
function openTool(page: Page, label: string): Promise<unknown> {
  return inPage(
    page,
    `const { widgetManager, panels } = _panelManager
    for (const panel of panels) if (!panel.configId) await _panelManager.closePanel(panel)
    const found = []
    widgetManager.appConfig.visitElement((element) => element.label === '${label}' && found.push(element))
    const hasMenu = !!widgetManager.getControllerWidgets().length
    const element = found.find(({ isOnScreen, closeable, inPanel }) => isOnScreen && (closeable || inPanel)) ?? (hasMenu && found[0])
    if (element) await widgetManager.triggerWidgetOpen(element.id)`,
  )
}

test('on a phone, a header and a tool take the whole width, and what the map says stands right above them', async () => {
  const { page: charts } = await openApplication('?config=configs/charts.json', phone)
  await charts.waitForFunction(isReady)
  const header = charts.locator('.tab-header')
  await expect.poll(async () => (await header.boundingBox())?.width).toBe(390)
  const { page: incident } = await openApplication('?config=configs/incident.json', phone)
  await incident.waitForFunction(isReady)
  const copyright = incident.locator('.corvane-attribution')
  const gapAbove = async (selector: string) => {
    const [text, tool] = [await copyright.boundingBox(), await incident.locator(selector).boundingBox()]
    return text && tool ? tool.y - text.y - text.height : Number.NaN
  }
  for (const [name, selector] of [
    ['Layer List', '.box-controller'],
    ['Incident Analysis', '.kesto-incident'],
  ] as const) {
    await incident.getByRole('button', { name }).click()
    await expect.poll(() => gapAbove(selector), { message: name }).toBeCloseTo(10, 0)
  }
  expect((await incident.locator('.kesto-incident').boundingBox())?.width).toBe(370)
})
