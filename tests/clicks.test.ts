import { readFileSync } from 'node:fs'
import type { Page, Route } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { inPage, openApplication, phone, pressIfThere, signIn } from './openPage'
import town, { headerOf } from './town'

interface Element {
  uri?: string
  config?: Record<string, unknown>
}

/** The settings of a widget in an example application. */
function configOf(name: string, example: string): Element['config'] {
  const file = readFileSync(new URL(`../app/configs/${example}.json`, import.meta.url), 'utf8')
  const { widgetPool } = JSON.parse(file) as { widgetPool: { widgets: Element[] } }
  return widgetPool.widgets.find(({ uri }) => uri === `widgets/${name}/Widget`)!.config
}

/** Settings for a task that takes points. The example draws areas. */
function geoprocessing(): Element['config'] {
  const config = configOf('Geoprocessing', 'planning') as { inputParams: { defaultValue: object }[] }
  Object.assign(config.inputParams[0]!.defaultValue, { geometryType: 'corvaneGeometryPoint' })
  return config as unknown as Element['config']
}

const finds = "widget.finder.emit = (type) => type === 'place' && count()"

/**
 * The tools that use clicks on the map: what to press to activate each one, and code that counts what it does with a
 * click. That code replaces the action, so that nothing is queried, and no form covers the next click.
 */
const tools: Record<string, { config?: Element['config']; press: string; does: string }> = {
  Coordinate: { press: '.coordinate-locate', does: "widget.selectedItem && instead(widget, 'show')" },
  Measurement: {
    press: '.corvaneMeasurementButtonContainer button:nth-of-type(3)',
    does: "widget.measurement.on('measure-end', count)",
  },
  Draw: { press: '[data-geotype=POINT]', does: "widget.drawBox.on('draw-end', count)" },
  NearMe: { config: configOf('NearMe', 'neighbourhood'), press: 'h3', does: finds },
  DistrictLookup: { config: configOf('DistrictLookup', 'districts'), press: 'h3', does: finds },
  RelatedTableCharts: { config: configOf('RelatedTableCharts', 'districts'), press: 'h3', does: finds },
  Directions: {
    config: configOf('Directions', 'city'),
    press: '.corvaneActivateButton',
    does: "instead(widget._directionsControl, 'addStop')",
  },
  // If a layer finishes loading late, the widget creates a new editor, so the prototype is changed.
  Edit: {
    press: '.templatePicker',
    does: "instead(Object.getPrototypeOf(widget.editor), '_updateSelection')",
  },
  BatchAttributeEditor: {
    config: configOf('BatchAttributeEditor', 'review'),
    press: '[data-geotype=POINT]',
    does: "instead(widget, '_onDrawEnd')",
  },
  IncidentAnalysis: {
    config: configOf('IncidentAnalysis', 'incident'),
    press: '.tool0',
    does: "instead(widget, '_drawIncident')",
  },
  DaradaRevuduv: {
    config: configOf('DaradaRevuduv', 'review'),
    press: 'label',
    does: `const report = widget.selectFeatureDialog
      report.selectLayer.value = 'hydrants'
      report.selectLayer.dispatchEvent(new Event('change'))
      report.emit = report.report = () => {}
      report.selectionToolbar.on('draw-end', count)`,
  },
  ZazodiraDaviravad: {
    config: configOf('ZazodiraDaviravad', 'review'),
    press: '#censusBlockLink',
    does: "instead(controlOf(widget.domNode.querySelector('#censusBlockLink').closest('ul')), 'emit')",
  },
  ImageMeasurement: {
    config: configOf('ImageMeasurement', 'imagery'),
    press: '.corvaneMeasureButton',
    does: "widget.imageServiceMeasureWidget.measureToolbar.on('draw-end', count)",
  },
  Analysis: {
    config: { analysisTools: [{ name: 'PlanRoutes' }] },
    press: '[aria-pressed]',
    does: "controlOf(widget.domNode.querySelector('[aria-pressed]')).on('draw', count)",
  },
  Geoprocessing: {
    config: geoprocessing(),
    press: '[data-geotype=POINT]',
    does: "controlOf(widget.domNode.querySelector('[data-geotype=POINT]').closest('.kesto-draw-box')).on('draw-end', count)",
  },
}
const names = Object.keys(tools)

/** All tools at once: the first one on the map itself, and the others in separate panels. */
function sideBySide(theme: string, panel: string) {
  const element = (name: string) => ({
    id: name,
    label: name,
    uri: `widgets/${name}/Widget`,
    config: tools[name]!.config,
  })
  const [onMap, ...inPanels] = names as [string, ...string[]]
  return {
    ...town,
    theme: { name: theme },
    map: { itemId: 'data-review', position: { left: 0, top: 48, right: 0, bottom: 0 } },
    widgetOnScreen: {
      widgets: [
        headerOf('FoldableTheme'),
        { ...element(onMap), position: { left: 400, bottom: 10, relativeTo: 'map' } },
      ],
      groups: inPanels.map((name) => ({
        id: `of-${name}`,
        label: name,
        panel: {
          uri: `themes/${theme}/panels/${panel}/Panel`,
          position: { left: 10, top: 10, width: 300, height: 500 },
        },
        widgets: [element(name)],
      })),
    },
    widgetPool: {},
  }
}

/** The map with aerial imagery, which one tool measures in. */
async function mapWithPictures(): Promise<Record<string, string>> {
  const path = (id: string) => `portal/sharing/rest/content/items/${id}/data`
  const read = async (id: string) => (await fetch(`${inject('services')}/${path(id)}?f=json`)).json()
  const [map, pictures] = await Promise.all([read('data-review'), read('town-from-above')])
  const isPicture = ({ title }: { title: string }) => title === 'Aerial Pictures'
  map.operationalLayers.unshift(pictures.operationalLayers.find(isPicture))
  return { [`${path('data-review')}*`]: JSON.stringify(map) }
}

/** Waits until the tools are ready, and counts what they do. */
const prepare = (page: Page, wanted = names) =>
  inPage(
    page,
    `const { default: MapManager } = await import('kesto/MapManager')
    const { default: WidgetManager } = await import('kesto/WidgetManager')
    const { controlOf } = await import('toolkit/Control')
    const manager = WidgetManager.getInstance()
    const until = async (find) => {
      for (let turn = 0; turn < 2000; turn++) {
        try { const found = find(); if (found) return found } catch {}
        await new Promise((resolve) => setTimeout(resolve, 50))
      }
      throw new Error('Waited in vain for ' + find)
    }
    globalThis.done = []
    await until(() => _viewerMap.getLayer('hydrants'))
    // While it is active, the editor has its own window in the place of this one.
    const { bigScreen: popup } = MapManager.getInstance().getMapInfoWindow()
    popup.show = () => {}
    popup.on('set-features', () => done.push('pop-up'))
    for (const [name, does] of ${JSON.stringify(wanted.map((name) => [name, tools[name]!.does]))}) {
      const widget = await until(() => manager.loaded.find(({ id, state }) => id === name && state !== 'closed'))
      const count = () => done.push(name)
      const instead = (thing, method) => { if (!(method in thing)) throw 0; return (thing[method] = async () => void count()) }
      await until(() => eval(does)).catch((error) => { throw new Error(name + ': ' + error.message) })
    }`,
  )

/** Code that presses a tool's button to activate it, or to deactivate it if `isWanted` is false. */
const pressing = (name: string, isWanted = true) =>
  `const { default: WidgetManager } = await import('kesto/WidgetManager')
  const { domNode } = WidgetManager.getInstance().getWidgetById('${name}')
  const button = domNode.querySelector('${tools[name]!.press}')
  // The tool before may have ended with its click, and given the next one back.
  if (button.ariaPressed !== '${isWanted}') button.click()`

const press = (page: Page, name: string, isWanted?: boolean) => inPage(page, pressing(name, isWanted))

let turn = 0

/** Runs code in the page, clicks on the map, and returns which tools responded. */
async function click(page: Page, first = ''): Promise<string> {
  // Report clicks at once, without waiting for a second one.
  await inPage(page, `${first}\ndone.length = 0; _viewerMap.navigationManager.setImmediateClick(true)`)
  turn++
  await page.mouse.click(700 + ((97 * turn) % 700), 200 + ((61 * turn) % 400))
  return inPage(page, "return done.join(' and ') || 'nothing'")
}

test.each([
  ['floating', 'LaunchpadTheme', 'LaunchpadPanel'],
  ['docked', 'ZavazidOduTheme', 'LDockablePanel'],
])(
  'in %s panels, only the tool that was activated last responds to a click on the map',
  async (_, theme, panel) => {
    const config = sideBySide(theme, panel)
    const files = await mapWithPictures()
    const viewport = { width: 1600, height: 900 }
    const { page, errors } = await openApplication('', { config, files, viewport })
    await signIn(page)
    await prepare(page)
    const wrong: string[] = []
    let before = ''
    const take = async (name: string) => {
      const done = await click(page, pressing(name))
      if (done !== name) wrong.push(`${name} after ${before}: ${done}`)
      before = name
    }
    for (const [index, one] of names.entries()) {
      await take(one)
      for (const other of names.slice(index + 1)) {
        await take(other)
        await take(one)
      }
    }
    // If the user reads a coordinate in between, the tool before it gets the clicks back.
    for (const name of names.slice(1)) {
      await press(page, name)
      await press(page, 'Coordinate')
      await press(page, 'Coordinate', false)
      const done = await click(page)
      if (done !== name) wrong.push(`${name} again: ${done}`)
    }
    expect(wrong).toEqual([])
    expect(errors).toEqual([])
  },
  // Hundreds of clicks take their time.
  180_000,
)

test('a tool that loads slowly leaves the clicks to one that was activated in the meantime, and gets them next', async () => {
  const { widgetOnScreen, ...config } = sideBySide('FoldableTheme', 'DockablePanel')
  const [, coordinate] = widgetOnScreen.widgets
  const nearMe = { id: 'NearMe', uri: 'widgets/NearMe/Widget', config: tools['NearMe']!.config }
  const panel = { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } }
  const position = { left: 7, top: 7, relativeTo: 'map' }
  const widgets = [coordinate, { ...nearMe, position }]
  const { page } = await openApplication('', {
    config: { ...config, widgetOnScreen: { panel, widgets } },
    viewport: { width: 1600, height: 900 },
  })
  await prepare(page, ['Coordinate'])
  const held: Route[] = []
  await page.route(/NearMe/, (route) => void held.push(route))
  await page.locator('.kesto-widget-onscreen-icon').click()
  await expect.poll(() => held.length).toBeGreaterThan(0)
  await press(page, 'Coordinate')
  await page.unroute(/NearMe/)
  for (const route of held) await route.continue()
  await prepare(page, ['NearMe'])
  expect(await click(page)).toBe('Coordinate')
  await press(page, 'Coordinate', false)
  expect(await click(page)).toBe('NearMe')
})

test.each([
  ['FoldableTheme', 'DockablePanel', ['Next', 'Previous', 'Collapse', 'Expand']],
  ['LaunchpadTheme', 'LaunchpadPanel', ['Collapse', 'Measurement']],
])('a tool of %s gets no clicks while it is out of sight', async (theme, name, ways) => {
  const { widgetOnScreen, ...config } = sideBySide(theme, name)
  const group = widgetOnScreen.groups.find(({ label }) => label === 'Measurement')!
  const panel = {
    ...group.panel,
    position: { top: 48, left: 0, bottom: 0, width: 300 },
    options: { region: 'left', displayNumber: 1 },
  }
  const widgets = [...group.widgets, { id: 'legend', uri: 'widgets/Legend/Widget' }]
  const { page } = await openApplication('', {
    config: { ...config, widgetOnScreen: { widgets: [], groups: [{ ...group, panel, widgets }] } },
    viewport: { width: 1600, height: 900 },
  })
  await prepare(page, ['Measurement'])
  await press(page, 'Measurement')
  const done = [await click(page)]
  for (const way of ways) {
    await page.getByRole('button', { name: way, exact: true }).click()
    done.push(await click(page))
  }
  expect(done).toEqual(['Measurement', ...ways.map((_, turn) => (turn % 2 ? 'Measurement' : 'pop-up'))])
})

test('on a phone, a folded tool gets the taps only if the user folded it, not if it made room for another one', async () => {
  const { widgetOnScreen, ...config } = sideBySide('DartTheme', 'DartPanel')
  const tools = widgetOnScreen.groups.filter(({ label }) => ['Draw', 'NearMe', 'Edit'].includes(label))
  const legend = {
    ...tools[0],
    id: 'of-legend',
    label: 'Legend',
    widgets: [{ uri: 'widgets/Legend/Widget' }],
  }
  tools
    .find(({ label }) => label === 'Edit')!
    .widgets.push({ ...tools[0]!.widgets[0]!, ...legend.widgets[0]!, id: 'beside' })
  const { page } = await openApplication('', {
    ...phone,
    reducedMotion: 'reduce',
    config: { ...config, widgetOnScreen: { widgets: [], groups: [legend, ...tools] } },
  })
  await prepare(page, ['Draw', 'NearMe', 'Edit'])
  const tap = async () => {
    await inPage(page, 'done.length = 0; _viewerMap.navigationManager.setImmediateClick(true)')
    await page.touchscreen.tap(200, 620)
    return inPage(page, "return done.join(' and ') || 'nothing'")
  }
  const folded = (name: string) => page.locator('.minimized').getByRole('button', { name })
  // Only one of the tools is open at the start.
  await pressIfThere(folded('Draw'))
  await press(page, 'NearMe')
  await press(page, 'Draw')
  await page.locator('.dart-panel:not(.minimized) .min-btn').tap()
  expect(await tap()).toBe('Draw')
  await folded('Legend').tap()
  expect(await tap()).toBe('nothing')
  await folded('Draw').tap()
  await folded('Legend').tap()
  expect(await tap()).toBe('nothing')
  await folded('Draw').tap()
  await page.locator('.dart-panel:not(.minimized) .min-btn').tap()
  for (const way of ['.min-btn', '.close-btn']) {
    await folded('Legend').tap()
    await page.locator(`.dart-panel:not(.minimized) ${way}`).tap()
    expect(await tap()).toBe('Draw')
  }
  await folded('NearMe').tap()
  await page.locator('.dart-panel:not(.minimized) .min-btn:visible').tap()
  expect(await tap()).toBe('NearMe')
  // In the editor, no button has to be pressed first.
  await folded('Edit').tap()
  expect(await tap()).toBe('Edit')
  // If the user last used the legend beside the editor, the editor doesn't get the taps.
  await page.locator('#beside').tap()
  await page.locator('.dart-panel:not(.minimized) .min-btn:visible').tap()
  await folded('Edit').tap()
  expect(await tap()).toBe('nothing')
})

test('the map responds to clicks while its tools are still loading', async () => {
  const held: Route[] = []
  const { page } = await openApplication('', {
    config: { ...town, widgetOnScreen: { widgets: [{ id: 'late', uri: 'widgets/Scalebar/Widget' }] } },
    serve: (page) => page.route(/Scalebar/, (route) => void held.push(route)),
  })
  await page.locator('.kesto-loading-shelter').waitFor()
  await inPage(page, "globalThis.heard = 0; _viewerMap.on('click', () => heard++)")
  await page.mouse.click(500, 400)
  await expect.poll(() => inPage(page, 'return heard')).toBe(1)
  expect([held.length, await page.locator('.kesto-loading-shelter').count()]).toEqual([1, 1])
})
