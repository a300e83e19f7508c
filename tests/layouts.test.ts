import type { BrowserContextOptions, Frame, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import application from '../app/config.json'
import control from '../app/configs/control.json'
import { waitForMapFrame } from './builderPage'
import { configure, leaveMapBlank, openApplication, phone, runInPage, stopDrawing } from './openPage'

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
/** This widget has its own corner in every layout, and opens without a panel. */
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
/** Only the final positions of panels matter here, not their animation or the map. */
const pageOptions = { reducedMotion: 'reduce', serve: leaveMapBlank } as const
/**
 * The sizes that are checked on each device. A desktop's window gets smaller. A phone is rotated; its browser's bars
 * take some of the height.
 */
const devices: [BrowserContextOptions, ...{ width: number; height: number }[]][] = [
  [{}, { width: 1366, height: 768 }, { width: 768, height: 1024 }],
  [phone, { width: 390, height: 660 }, { width: 667, height: 300 }],
]
/** `LAYOUTS=all`, or the name of a theme, opens every tool in every layout, which takes twice as long. */
const { LAYOUTS: selection = '' } = process.env
const isThorough = themes.includes(selection) || selection === 'all'
const timeout = isThorough ? 1_800_000 : 570_000
const isReady = `globalThis._viewerMap?.loaded && document.querySelector('.corvaneScalebarLine')
  && !document.querySelector('#kesto-layout-manager > .kesto-loading-shelter')`

/** Finds controls and important texts that are outside the page or covered. */
const findHidden = `(() => {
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
    // If its own panel has scrolled it out of view, users can scroll to it.
    for (let box = node.parentElement; box && box.id !== 'map'; box = box.parentElement) {
      const { left, top, right, bottom } = box.getBoundingClientRect()
      const isClipped = x <= left || x >= right || y <= top || y >= bottom
      if (isClipped && getComputedStyle(box).overflow !== 'visible') return []
    }
    const isText = node.matches(texts)
    // The line of a swipe is thin, and users can drag it away.
    const ignored = '.corvane-map, [role=slider]:is(.vertical, .horizontal, .scope)'
    const above = document.elementsFromPoint(x, y).find((other) => !isText || !other.closest(ignored))
    if (!above && isText && x > 0 && y > 0 && x < innerWidth && y < innerHeight) return []
    const isFree = above && (node.contains(above) || above.contains(node) || above.closest('label')?.control === node)
    return isFree ? [] : [nameOf(node) + ' under ' + (above ? nameOf(above) : 'the edge')]
  })
  unpainted.disabled = false
  return found
})()`

test('in every layout of every theme, nothing covers a control, whatever is open', {
  timeout,
}, async () => {
  const { page: builder } = await openApplication('builder/#look', { ...pageOptions, config: withSummary })
  const frame = await waitForMapFrame(builder)
  await stopDrawing(frame)
  const problems: string[] = []
  /** One page for each device. It opens one application after the other. */
  const pages: Page[] = []
  for (const theme of themes.includes(selection) ? [selection] : themes) {
    await builder.selectOption('#theme', theme)
    await builder.locator(`#layouts img[src*="/${theme}/"]`).first().waitFor()
    const layouts = await builder
      .locator('#layouts input')
      .evaluateAll((nodes) => nodes.map((node) => (node as HTMLInputElement).value))
    for (const layout of layouts) {
      const config = await applyLayout(builder, frame, layout)
      await Promise.all(
        devices.map(async ([options, ...sizes], index) => {
          const check = async (page: Page, tool = '') => {
            for (const size of sizes) {
              await page.setViewportSize(size)
              const context = `${theme}, ${layout}, ${size.width}: ${tool}`
              // Elements that are still moving get some time.
              const findCovered = async () =>
                ((await page.evaluate(findHidden)) as string[]).map((text) => context + text)
              await expect
                .poll(findCovered, { interval: 250 })
                .toEqual([])
                .catch(async () => problems.push(...(await findCovered())))
            }
            // Start the next check with the current size, to see how a tool opens in it.
            sizes.reverse()
          }
          const isFirst = layout === 'default'
          const newPage = isFirst && (await openApplication('', { ...pageOptions, ...options, config })).page
          // Check each theme on a fresh page first, as visitors see it.
          if (newPage) {
            await getReady(newPage)
            await check(newPage)
          }
          const page = (pages[index] ??= newPage as Page)
          if (page !== newPage) {
            if (newPage) await newPage.context().close()
            await configure(page, config)
            await getReady(page)
            if (!newPage) await check(page)
          }
          // The other layouts open the same panels in nearly the same places.
          const opensAllTools = isFirst || isThorough
          for (const tool of [...(opensAllTools ? tools : []), summary.label]) {
            await openTool(page, tool)
            await check(page, `${tool} open, `)
          }
        }),
      )
    }
  }
  expect(problems).toEqual([])
})

async function getReady(page: Page): Promise<void> {
  await page.waitForFunction(isReady)
  await stopDrawing(page)
}

/** Lays out the application in the builder, and returns the configuration that would be saved. */
async function applyLayout(page: Page, frame: Frame, layout: string): Promise<object> {
  await frame.evaluate(`import('toolkit/topic').then(({ default: topic }) => {
    globalThis.laidOut = new Promise((resolve) => topic.subscribe('appConfigChanged', resolve))
  })`)
  // Send the event directly: a click on the layout that is already selected, as in a new theme, wouldn't fire it.
  await page.locator(`#layouts input[value="${layout}"]`).dispatchEvent('change')
  return frame.evaluate('laidOut.then((config) => config.getCleanConfig())')
}

/** Opens only this tool, wherever the theme has it. Some themes don't have slots for all tools. */
function openTool(page: Page, label: string): Promise<unknown> {
  return runInPage(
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

test("on a phone, a header and a tool take the full width, and the map's attribution is right above the tool", async () => {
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
