import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import application from '../app/config.json'
import analysis from '../app/configs/analysis.json'
import charts from '../app/configs/charts.json'
import city from '../app/configs/city.json'
import density from '../app/configs/density.json'
import directions from '../app/configs/directions.json'
import imagery from '../app/configs/imagery.json'
import incident from '../app/configs/incident.json'
import neighbourhood from '../app/configs/neighbourhood.json'
import samples from '../app/configs/samples.json'
import { leaveMapBlank, openApplication, phone, reusePage, runInPage } from './openPage'

const [portrait, landscape] = [
  { width: 390, height: 780 },
  { width: 667, height: 331 },
]
const isReady = `globalThis._viewerMap?.loaded && globalThis._panelManager?.widgetManager.loaded.length
  && !document.querySelector('#kesto-layout-manager > .kesto-loading-shelter')`
const pageOptions = { ...phone, reducedMotion: 'reduce', serve: leaveMapBlank } as const

/** Enlarges the text, as phones do for users who can't read small text. */
function enlargeText() {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('html { text-size-adjust: 160% }')
  document.adoptedStyleSheets.push(sheet)
}

const openNext = reusePage('', { ...pageOptions, initScript: enlargeText })

/** Opens a tool, wherever the theme has it. */
function openTool(page: Page, label: string): Promise<void> {
  return runInPage(
    page,
    `const { widgetManager } = _panelManager
    let id
    widgetManager.appConfig.visitElement((element) => element.label === '${label}' && (id ??= element.id))
    await widgetManager.triggerWidgetOpen(id)`,
  )
}

const closeTools = (page: Page) =>
  runInPage(
    page,
    'await Promise.all(_panelManager.panels.filter((panel) => !panel.configId).map((panel) => _panelManager.closePanel(panel)))',
  )

/** Checks the newest open panel for problems. */
const findProblems = `(() => {
  const found = _panelManager.panels.findLast(({ state, configId }) => state !== 'closed' && !configId)?.domNode
  if (!found) return ['not open']
  const { left, top, right, bottom, width, height } = found.getBoundingClientRect()
  const name = found.querySelector('.title-label')
  const range = new Range()
  if (name) range.selectNodeContents(name)
  const [text, bar] = [range.getBoundingClientRect(), name?.parentElement.getBoundingClientRect()]
  const above = document.elementFromPoint((left + right) / 2, (top + bottom) / 2)
  return [
    (left < 0 || top < 0 || right > innerWidth + 1 || bottom > innerHeight + 1) && 'beyond the edge',
    (width < 240 || height < 100) && 'too small',
    !found.contains(above) && 'covered',
    name && (text.top < bar.top - 1 || text.bottom > bar.bottom + 1) && 'its name is cut',
  ].filter(Boolean)
})()`

test.each([
  ['FoldableTheme', application, 'Layer List'],
  ['ZavazidOduTheme', analysis, 'Layer List'],
  ['PlateauTheme', imagery, 'Layer List'],
  ['BillboardTheme', directions, 'Layer List'],
  ['TabTheme', charts, 'Layer List'],
  ['LaunchpadTheme', neighbourhood, 'Layer List'],
  ['BoxTheme', incident, 'Layer List'],
  ['DartTheme', density, 'Layer List'],
  ['DemoTheme', samples, 'Demo'],
])(
  'in the %s, a tool can be read and used, even if the phone was rotated while the tool was closed',
  async (theme, config, label) => {
    const { page } = await openNext(config)
    expect(config.theme.name).toBe(theme)
    for (const size of [portrait, landscape]) {
      await page.setViewportSize(size)
      await page.waitForFunction(isReady)
      await openTool(page, label)
      await expect.poll(() => page.evaluate(findProblems), { message: `${size.width} pixels` }).toEqual([])
      await closeTools(page)
    }
  },
)

test('the attribute table shows large records on a phone in landscape, and has its old height again in portrait', async () => {
  const { page } = await openApplication('', { ...pageOptions, config: application, initScript: enlargeText })
  const table = page.locator('.kesto-widget-attributetable')
  await page.locator('.kesto-widget-attributetable-bar').tap()
  await page.locator('.kesto-grid .body .row').nth(2).waitFor()
  const height = () => table.evaluate((node: HTMLElement) => node.offsetHeight)
  const before = await height()
  const countVisibleRows = () =>
    page.locator('.kesto-grid .body .row').evaluateAll((rows) => {
      const isFree = (row: Element) => {
        const { left, top, bottom } = row.getBoundingClientRect()
        return [top + 1, bottom - 1].every((y) => row.contains(document.elementFromPoint(left + 5, y)))
      }
      return rows.filter(isFree).length
    })
  await page.setViewportSize(landscape)
  await expect.poll(countVisibleRows).toBeGreaterThanOrEqual(2)
  await page.setViewportSize(portrait)
  await expect.poll(height).toBe(before)
})

test.each([
  ['FoldableTheme', application],
  ['TabTheme', charts],
  ['LaunchpadTheme', neighbourhood],
  ['BoxTheme', incident],
  ['DartTheme', density],
])('in the %s, a tool and the attribute table take turns on a phone in landscape', async (_theme, config) => {
  const table = {
    id: 'table',
    uri: 'widgets/AttributeTable/Widget',
    position: { left: 0, right: 0, bottom: 0 },
  }
  const { widgets } = config.widgetOnScreen
  const others = widgets.filter(({ uri }) => uri !== table.uri)
  const { page } = await openNext({ ...config, widgetOnScreen: { widgets: [...others, table] } })
  await page.setViewportSize(landscape)
  await page.waitForFunction(isReady)
  const bar = page.locator('.kesto-widget-attributetable-bar')
  const isOpen = () => bar.getAttribute('aria-expanded')
  await bar.tap()
  await expect.poll(isOpen).toBe('true')
  await openTool(page, 'Layer List')
  await expect.poll(() => page.evaluate(findProblems)).toEqual([])
  expect(await isOpen()).toBe('false')
  await bar.tap()
  await expect.poll(isOpen).toBe('true')
  await expect.poll(() => page.evaluate(findProblems)).toEqual(['not open'])
})

test("on a phone in landscape, tools that don't fit in the header can be opened above an attribute table", async () => {
  const { page } = await openApplication('', { ...pageOptions, config: city, viewport: landscape })
  await page.waitForFunction(isReady)
  await page.locator('.kesto-widget-attributetable-bar').tap()
  await page.locator('.kesto-grid .body .row').first().waitFor()
  await page.getByRole('button', { name: 'more', exact: true }).tap()
  await page.locator('.kesto-header-more-popup').getByRole('button', { name: 'Print' }).tap()
  await expect.poll(() => page.evaluate(findProblems)).toEqual([])
})

test.each([
  ['beside a panel that leaves only a strip of the map', analysis],
  ['above a sidebar that covers half of the map', charts],
])('a maximized form has the whole page, even %s', async (_place, config) => {
  const { page } = await openApplication('', { ...pageOptions, config })
  await page.waitForFunction(isReady)
  await openTool(page, 'Layer List')
  await expect.poll(() => page.evaluate(findProblems)).toEqual([])
  await runInPage(
    page,
    `const { default: Popup } = await import('corvane/controls/Popup')
    const form = new Popup()
    const { default: MapManager } = await import('kesto/MapManager')
    MapManager.getInstance().addWindow(form)
    form.show(_viewerMap.extent.getCenter())
    form.maximize()`,
  )
  const coversPage = `(() => {
    const form = document.querySelector('.corvanePopup.isMaximized .corvanePopupBox')
    return [0.1, 0.9].every((part) => form.contains(document.elementFromPoint(part * innerWidth, innerHeight / 2)))
  })()`
  await expect.poll(() => page.evaluate(coversPage)).toBe(true)
})

test('users can scroll a panel that leaves only a strip of the map until no notice covers its end', async () => {
  const viewport = { width: 390, height: 480 }
  const { page } = await openApplication('?find=nowhere', { ...pageOptions, config: analysis, viewport })
  const notice = page.locator('.corvaneMapNotices')
  await notice.waitFor()
  await openTool(page, 'Legend')
  const last = page.getByText('Up to 1', { exact: true })
  await last.waitFor()
  const isFree = async () => {
    await page.evaluate('document.querySelector(".kesto-ldockable-panel > .kesto-container").scrollTop = 1e6')
    const [textBox, noticeBox] = await Promise.all([last.boundingBox(), notice.boundingBox()])
    return textBox!.y + textBox!.height <= noticeBox!.y
  }
  await expect.poll(isFree).toBe(true)
})

test('in the DartTheme, a phone shows one of several open tools, and the others as icons that bring them back', async () => {
  const names = ['Demo', 'Simple', 'WidgetCommunication/WidgetA']
  const widgets = names.map((name) => ({ uri: `widgets/samplewidgets/${name}/Widget`, label: name }))
  const pool = { ...density.widgetPool, groups: [{ id: 'samples', label: 'Samples', widgets }] }
  const { page } = await openApplication('', { ...pageOptions, config: { ...density, widgetPool: pool } })
  await page.waitForFunction('document.querySelector(".dart-controller .icon-node")')
  await page.locator('.icon-node[title="Samples"]').tap()
  const icons = page.locator('.dart-panel.minimized')
  await expect.poll(() => icons.count()).toBe(2)
  const open = () => page.locator('.dart-panel:not(.minimized) .title-label').allTextContents()
  expect(await open()).toEqual([names[2]])
  await icons.first().tap()
  await expect.poll(open).toEqual([names[0]])
  await icons.last().tap()
  await expect.poll(open).toEqual([names[2]])
})
