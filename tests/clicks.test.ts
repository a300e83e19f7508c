import { readFileSync } from 'node:fs'
import type { Page, Route } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { clickIfPresent, openApplication, phone, runInPage, signIn } from './openPage'
import town, { headerOf } from './town'

interface WidgetElement {
  uri?: string
  config?: Record<string, unknown>
}

/** The settings of a widget in an example application. */
function readConfig(name: string, example: string): WidgetElement['config'] {
  const file = readFileSync(new URL(`../app/configs/${example}.json`, import.meta.url), 'utf8')
  const { widgetPool } = JSON.parse(file) as { widgetPool: { widgets: WidgetElement[] } }
  return widgetPool.widgets.find(({ uri }) => uri === `widgets/${name}/Widget`)!.config
}

/** Settings for a task that takes points. The example draws areas. */
function createGeoprocessingConfig(): WidgetElement['config'] {
  const config = readConfig('Geoprocessing', 'planning') as { inputParams: { defaultValue: object }[] }
  Object.assign(config.inputParams[0]!.defaultValue, { geometryType: 'corvaneGeometryPoint' })
  return config as unknown as WidgetElement['config']
}

const countPlacesCode = "widget.finder.emit = (type) => type === 'place' && count()"

/**
 * The tools that use clicks on the map: what to press to activate each one, and code that counts what it does with a
 * click. That code replaces the action, so that nothing is queried, and no form covers the next click.
 */
const tools: Record<string, { config?: WidgetElement['config']; buttonSelector: string; countCode: string }> =
  {
    Coordinate: {
      buttonSelector: '.coordinate-locate',
      countCode: "widget.selectedItem && replaceMethod(widget, 'show')",
    },
    Measurement: {
      buttonSelector: '.corvaneMeasurementButtonContainer button:nth-of-type(3)',
      countCode: "widget.measurement.on('measure-end', count)",
    },
    Draw: { buttonSelector: '[data-geotype=POINT]', countCode: "widget.drawBox.on('draw-end', count)" },
    NearMe: {
      config: readConfig('NearMe', 'neighbourhood'),
      buttonSelector: 'h3',
      countCode: countPlacesCode,
    },
    DistrictLookup: {
      config: readConfig('DistrictLookup', 'districts'),
      buttonSelector: 'h3',
      countCode: countPlacesCode,
    },
    RelatedTableCharts: {
      config: readConfig('RelatedTableCharts', 'districts'),
      buttonSelector: 'h3',
      countCode: countPlacesCode,
    },
    Directions: {
      config: readConfig('Directions', 'city'),
      buttonSelector: '.corvaneActivateButton',
      countCode: "replaceMethod(widget._directionsControl, 'addStop')",
    },
    // If a layer finishes loading late, the widget creates a new editor, so the prototype is changed.
    Edit: {
      buttonSelector: '.templatePicker',
      countCode: "replaceMethod(Object.getPrototypeOf(widget.editor), '_updateSelection')",
    },
    BatchAttributeEditor: {
      config: readConfig('BatchAttributeEditor', 'review'),
      buttonSelector: '[data-geotype=POINT]',
      countCode: "replaceMethod(widget, '_onDrawEnd')",
    },
    IncidentAnalysis: {
      config: readConfig('IncidentAnalysis', 'incident'),
      buttonSelector: '.tool0',
      countCode: "replaceMethod(widget, '_drawIncident')",
    },
    DaradaRevuduv: {
      config: readConfig('DaradaRevuduv', 'review'),
      buttonSelector: 'label',
      countCode: `const report = widget.selectFeatureDialog
      report.selectLayer.value = 'hydrants'
      report.selectLayer.dispatchEvent(new Event('change'))
      report.emit = report.report = () => {}
      report.selectionToolbar.on('draw-end', count)`,
    },
    ZazodiraDaviravad: {
      config: readConfig('ZazodiraDaviravad', 'review'),
      buttonSelector: '#censusBlockLink',
      countCode:
        "replaceMethod(controlOf(widget.domNode.querySelector('#censusBlockLink').closest('ul')), 'emit')",
    },
    ImageMeasurement: {
      config: readConfig('ImageMeasurement', 'imagery'),
      buttonSelector: '.corvaneMeasureButton',
      countCode: "widget.imageServiceMeasureWidget.measureToolbar.on('draw-end', count)",
    },
    Analysis: {
      config: { analysisTools: [{ name: 'PlanRoutes' }] },
      buttonSelector: '[aria-pressed]',
      countCode: "controlOf(widget.domNode.querySelector('[aria-pressed]')).on('draw', count)",
    },
    Geoprocessing: {
      config: createGeoprocessingConfig(),
      buttonSelector: '[data-geotype=POINT]',
      countCode:
        "controlOf(widget.domNode.querySelector('[data-geotype=POINT]').closest('.kesto-draw-box')).on('draw-end', count)",
    },
  }
const names = Object.keys(tools)

/** All tools at once: the first one on the map itself, and the others in separate panels. */
function createConfig(theme: string, panel: string) {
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

/** The map, with the aerial imagery that the image measurement tool needs. */
async function createMapFiles(): Promise<Record<string, string>> {
  const path = (id: string) => `portal/sharing/rest/content/items/${id}/data`
  const read = async (id: string) => (await fetch(`${inject('services')}/${path(id)}?f=json`)).json()
  const [map, imagery] = await Promise.all([read('data-review'), read('town-from-above')])
  const isImagery = ({ title }: { title: string }) => title === 'Aerial Pictures'
  map.operationalLayers.unshift(imagery.operationalLayers.find(isImagery))
  return { [`${path('data-review')}*`]: JSON.stringify(map) }
}

/** Waits until the tools are ready, and counts what they do. */
const prepare = (page: Page, toolNames = names) =>
  runInPage(
    page,
    `const { default: MapManager } = await import('kesto/MapManager')
    const { default: WidgetManager } = await import('kesto/WidgetManager')
    const { controlOf } = await import('toolkit/Control')
    const manager = WidgetManager.getInstance()
    const until = async (find) => {
      for (let tries = 0; tries < 2000; tries++) {
        try { const found = find(); if (found) return found } catch {}
        await new Promise((resolve) => setTimeout(resolve, 50))
      }
      throw new Error('Timed out waiting for ' + find)
    }
    globalThis.done = []
    await until(() => _viewerMap.getLayer('hydrants'))
    // Use the map's usual pop-up: while the editor is active, _viewerMap.infoWindow is the editor's own.
    const { bigScreen: popup } = MapManager.getInstance().getMapInfoWindow()
    popup.show = () => {}
    popup.on('set-features', () => done.push('pop-up'))
    for (const [name, countCode] of ${JSON.stringify(toolNames.map((name) => [name, tools[name]!.countCode]))}) {
      const widget = await until(() => manager.loaded.find(({ id, state }) => id === name && state !== 'closed'))
      const count = () => done.push(name)
      const replaceMethod = (owner, method) => { if (!(method in owner)) throw 0; return (owner[method] = async () => void count()) }
      await until(() => eval(countCode)).catch((error) => { throw new Error(name + ': ' + error.message) })
    }`,
  )

/** Code that presses a tool's button to activate it, or to deactivate it if `isActive` is false. */
const getPressCode = (name: string, isActive = true) =>
  `const { default: WidgetManager } = await import('kesto/WidgetManager')
  const { domNode } = WidgetManager.getInstance().getWidgetById('${name}')
  const button = domNode.querySelector('${tools[name]!.buttonSelector}')
  // If the previous tool was done after one click, this one is already active again.
  if (button.ariaPressed !== '${isActive}') button.click()`

const press = (page: Page, name: string, isActive?: boolean) => runInPage(page, getPressCode(name, isActive))

let clickCount = 0

/** Runs code in the page, clicks on the map, and returns which tools responded. */
async function click(page: Page, setup = ''): Promise<string> {
  // Report clicks at once, without waiting for a second one.
  await runInPage(page, `${setup}\ndone.length = 0; _viewerMap.navigationManager.setImmediateClick(true)`)
  clickCount++
  await page.mouse.click(700 + ((97 * clickCount) % 700), 200 + ((61 * clickCount) % 400))
  return runInPage(page, "return done.join(' and ') || 'nothing'")
}

test.each([
  ['floating', 'LaunchpadTheme', 'LaunchpadPanel'],
  ['docked', 'ZavazidOduTheme', 'LDockablePanel'],
])(
  'in %s panels, only the tool that was activated last responds to a click on the map',
  async (_, theme, panel) => {
    const config = createConfig(theme, panel)
    const files = await createMapFiles()
    const viewport = { width: 1600, height: 900 }
    const { page, errors } = await openApplication('', { config, files, viewport })
    await signIn(page)
    await prepare(page)
    const failures: string[] = []
    let previous = ''
    const activate = async (name: string) => {
      const done = await click(page, getPressCode(name))
      if (done !== name) failures.push(`${name} after ${previous}: ${done}`)
      previous = name
    }
    for (const [index, one] of names.entries()) {
      await activate(one)
      for (const other of names.slice(index + 1)) {
        await activate(other)
        await activate(one)
      }
    }
    // If the user reads a coordinate in between, the tool before it gets the clicks back.
    for (const name of names.slice(1)) {
      await press(page, name)
      await press(page, 'Coordinate')
      await press(page, 'Coordinate', false)
      const done = await click(page)
      if (done !== name) failures.push(`${name} again: ${done}`)
    }
    expect(failures).toEqual([])
    expect(errors).toEqual([])
  },
  // Hundreds of clicks take their time.
  180_000,
)

test('a slow tool gets no clicks until the tool that was activated in the meantime is deactivated', async () => {
  const { widgetOnScreen, ...config } = createConfig('FoldableTheme', 'DockablePanel')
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
  const heldRoutes: Route[] = []
  await page.route(/NearMe/, (route) => void heldRoutes.push(route))
  await page.locator('.kesto-widget-onscreen-icon').click()
  await expect.poll(() => heldRoutes.length).toBeGreaterThan(0)
  await press(page, 'Coordinate')
  await page.unroute(/NearMe/)
  for (const route of heldRoutes) await route.continue()
  await prepare(page, ['NearMe'])
  expect(await click(page)).toBe('Coordinate')
  await press(page, 'Coordinate', false)
  expect(await click(page)).toBe('NearMe')
})

test.each([
  ['FoldableTheme', 'DockablePanel', ['Next', 'Previous', 'Collapse', 'Expand']],
  ['LaunchpadTheme', 'LaunchpadPanel', ['Collapse', 'Measurement']],
])('in the %s, a tool gets no clicks while it is hidden', async (theme, name, buttonNames) => {
  const { widgetOnScreen, ...config } = createConfig(theme, name)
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
  for (const buttonName of buttonNames) {
    await page.getByRole('button', { name: buttonName, exact: true }).click()
    done.push(await click(page))
  }
  expect(done).toEqual(['Measurement', ...buttonNames.map((_, i) => (i % 2 ? 'Measurement' : 'pop-up'))])
})

test('on a phone, a folded tool gets the taps only if the user folded it, not if it made room for another one', async () => {
  const { widgetOnScreen, ...config } = createConfig('DartTheme', 'DartPanel')
  const toolGroups = widgetOnScreen.groups.filter(({ label }) => ['Draw', 'NearMe', 'Edit'].includes(label))
  const legend = {
    ...toolGroups[0],
    id: 'of-legend',
    label: 'Legend',
    widgets: [{ uri: 'widgets/Legend/Widget' }],
  }
  toolGroups
    .find(({ label }) => label === 'Edit')!
    .widgets.push({ ...toolGroups[0]!.widgets[0]!, ...legend.widgets[0]!, id: 'beside' })
  const { page } = await openApplication('', {
    ...phone,
    reducedMotion: 'reduce',
    config: { ...config, widgetOnScreen: { widgets: [], groups: [legend, ...toolGroups] } },
  })
  await prepare(page, ['Draw', 'NearMe', 'Edit'])
  const tap = async () => {
    await runInPage(page, 'done.length = 0; _viewerMap.navigationManager.setImmediateClick(true)')
    await page.touchscreen.tap(200, 620)
    return runInPage(page, "return done.join(' and ') || 'nothing'")
  }
  const folded = (name: string) => page.locator('.minimized').getByRole('button', { name })
  // Only one of the tools is open at the start.
  await clickIfPresent(folded('Draw'))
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
  for (const selector of ['.min-btn', '.close-btn']) {
    await folded('Legend').tap()
    await page.locator(`.dart-panel:not(.minimized) ${selector}`).tap()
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
  const heldRoutes: Route[] = []
  const { page } = await openApplication('', {
    config: { ...town, widgetOnScreen: { widgets: [{ id: 'late', uri: 'widgets/Scalebar/Widget' }] } },
    serve: (page) => page.route(/Scalebar/, (route) => void heldRoutes.push(route)),
  })
  await page.locator('.kesto-loading-shelter').waitFor()
  await runInPage(page, "globalThis.clicks = 0; _viewerMap.on('click', () => clicks++)")
  await page.mouse.click(500, 400)
  await expect.poll(() => runInPage(page, 'return clicks')).toBe(1)
  expect([heldRoutes.length, await page.locator('.kesto-loading-shelter').count()]).toEqual([1, 1])
})
