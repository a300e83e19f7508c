import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import expectReadable from './expectReadable'
import { openApplication, reusePage, runInPage, signIn } from './openPage'
import simulateFailure, { advanceToTimeout, failures } from './simulateFailure'
import town from './town'

const districts = '/server/rest/services/Districts/MapServer/'
const review = '/server/rest/services/DataReview/MapServer/exts/Vettra'

/** Settings for widgets that would have nothing to show without them. */
const settings: Record<string, object> = {
  Geoprocessing: {
    closeable: true,
    config: {
      taskUrl: '/server/rest/services/Planning/Nearby/GPServer/FindBuildings',
      inputParams: [{ name: 'Distance', label: 'How far', dataType: 'GPLinearUnit' }],
    },
  },
  IncidentAnalysis: {
    closeable: true,
    config: { tabs: [{ type: 'weather', url: '/server/rest/weather?f=json' }] },
  },
  SituationAwareness: {
    closeable: true,
    config: {
      bufferRange: { minimum: 1, maximum: 5 },
      tabs: [{ type: 'proximity', layers: 'Citizen Requests' }],
    },
  },
  InfoSummary: {
    closeable: true,
    config: {
      layerInfos: [
        {
          id: 'requests',
          layer: 'Requests',
          symbolData: { clusteringEnabled: true, clusterType: 'ThemeCluster' },
        },
        { id: 'projects', layer: 'Projects' },
      ],
    },
  },
  DistrictLookup: {
    closeable: true,
    config: {
      precinctLayerInfo: {
        url: `${districts}0`,
        popupInfo: { title: '{NAME}', fieldInfos: [{ fieldName: 'NAME', label: 'District', visible: true }] },
      },
      pollingPlaceLayerInfo: { url: `${districts}3`, relationShipId: 2, popupInfo: { title: '{PLACE}' } },
    },
  },
  NearMe: {
    closeable: true,
    config: {
      searchLayers: [
        {
          url: '/server/rest/services/Neighbourhood/MapServer/0',
          title: 'Schools',
          popupInfo: { title: '{NAME}' },
        },
        {
          url: '/server/rest/services/Neighbourhood/MapServer/4',
          title: 'Parks',
          popupInfo: { title: '{NAME}' },
        },
      ],
    },
  },
  DaradaRevuduv: {
    closeable: true,
    config: {
      vqsUrl: review,
      layers: [{ id: 'requests', alias: 'Requests', layerType: 'OrluneFeatureLayer', show: true }],
    },
  },
  ZazodiraDaviravad: {
    closeable: true,
    config: {
      vqsSOEURL: review,
      dashboardFieldNames: [
        { dashboardFieldName: 'severity', alias: 'Severity', isVisible: true, isDefault: true },
      ],
    },
  },
  DarUzuzur: {
    closeable: true,
    config: {
      enrichLayers: [
        {
          id: 'districts.0',
          label: 'Districts',
          url: `${districts}0`,
          fields: [{ fieldName: 'NAME', label: 'District' }],
        },
      ],
    },
  },
  Summary: {
    closeable: true,
    config: {
      summaryLayer: { id: 'requests', filterField: 'REPORTED', fields: [] },
      showFeatureCount: true,
      displayCluster: true,
    },
  },
}

const withWidgets = (...names: string[]) => ({
  ...town,
  widgetOnScreen: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
    widgets: names.map((name) => ({
      id: name,
      uri: `widgets/${name}/Widget`,
      position: { left: 60, top: 7, relativeTo: 'map' },
      ...settings[name],
    })),
  },
  widgetPool: {},
})

const csvFile = { name: 'places.csv', mimeType: 'text/csv', buffer: Buffer.from('Lat,Lon\n40.8136,-96.7026') }

/** Opens a widget by its ID. The code that follows can use `widget` and `manager`. */
const getOpenCode = (id: string) => `
  const { default: WidgetManager } = await import('kesto/WidgetManager')
  const manager = WidgetManager.getInstance()
  const widget = await manager.triggerWidgetOpen('${id}')`

const closeCode = `
  const panel = manager.getPanelOf(widget)
  if (panel) await _panelManager.closePanel(panel)
  else manager.closeWidget(widget)`

/** Removes a widget completely, so that it is created again when it opens next. */
const removeCode = `${closeCode}
  if (panel) _panelManager.destroyPanel(panel)
  else manager.destroyWidget(widget)`

const lightBaseMap = 'role=link[name="Light"s]'

/**
 * What a widget requests when it opens, the message that tells the user it failed, and what appears when it succeeds.
 */
const requests: [id: string, urlPattern: RegExp, message: string | RegExp, selector: string][] = [
  ['Analysis', /portals\/self/, 'can run analyses', 'text="Create Buffers"'],
  ['BasemapGallery', /community\/groups/, /server|service|loaded/, lightBaseMap],
  ['BasemapGallery', /light-base-map\/data/, "These basemaps can't be loaded right now: Light", lightBaseMap],
  ['Geoprocessing', /Nearby\/GPServer\/\?/, /server|service/, 'input[aria-label="How far"]'],
  [
    'InfoSummary',
    /CityProjects.*returnCountOnly/,
    'date: Projects',
    '#recNum_projects:text-matches("^[1-9]")',
  ],
  ['InfoSummary', /CitizenRequests.*query/, 'date: Requests', '[id^=recNum_requests]:text-matches("^[1-9]")'],
  ['Print', /Export%20Web%20Map%20Task\?/, /server|service/, 'text="Advanced"'],
  [
    'Summary',
    /corvaneSpatialRelIntersects/,
    'The features could not be counted.',
    '#Summary_counter0:not([aria-label="-"])',
  ],
  ['DistrictLookup', /Districts\/MapServer\/0\?/, /server|service|layer/, 'text="Haymarket Depot"'],
  ['DistrictLookup', /MapServer\/0\/query\?/, /server|service/, 'text="Haymarket Depot"'],
  ['DistrictLookup', /queryRelatedRecords/, /server|service/, 'text="Haymarket Depot"'],
  [
    'NearMe',
    /GeometryServer\/buffer/,
    'Result(s) could not be found',
    'button:text-matches("^Schools\\\\d")',
  ],
  ['NearMe', /Neighbourhood.*0\/query/, /layer\(s\):\s+• Schools/, 'button:text-matches("^Schools\\\\d")'],
  [
    'DarUzuzur',
    /MapServer\/0\/query\?/,
    /server|service/,
    'text="1/1 processed, 1 enriched against Districts"',
  ],
  ['ZazodiraDaviravad', /reviewerResultsBy/, /server|service/, 'text="Results by: Severity"'],
  ['IncidentAnalysis', /rest\/weather/, /server|service|loaded/, 'text="NOW"'],
  ['SituationAwareness', /CitizenRequests.*query$/, /server|service/, '.SATcolRecNum'],
  ['Summary', /outStatistics/, /server|service|loaded/, 'option:nth-child(2)'],
]

async function open(page: Page, id: string) {
  await runInPage(page, getOpenCode(id))
  if (/^(Incident|Situation)/.test(id))
    await runInPage(
      page,
      `${getOpenCode(id)}
      await widget.setIncident(widget.map.extent.getCenter())
      widget._clickTab(1)`,
    )
  if (id === 'DarUzuzur') await page.locator('input[type=file]').setInputFiles(csvFile)
}

/** These widgets accept an empty response: it may come from an old service, or mean that nobody has signed in. */
const toolsAcceptingEmpty = ['Analysis', 'Geoprocessing']

const tools = [...new Set(requests.map(([id]) => id))]
/** Closes the message about a script that is late on a busy machine. The tool requests it again. */
function dismissLateScript(page: Page): Promise<void> {
  const message = page.getByRole('alertdialog', { name: 'Parts of the application' })
  return page.addLocatorHandler(message, () => message.getByRole('button', { name: 'OK' }).click())
}

// Some widgets need a location first. All of them share one map, and are removed before the next test.
const openNext = reusePage('?find=1302 S Street, Lincoln', { serve: dismissLateScript }, (page) =>
  runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
    const manager = WidgetManager.getInstance()
    for (const id of ${JSON.stringify(tools)}) {
      const widget = manager.getWidgetById(id)
      if (!widget) continue
      ${removeCode}
    }`,
  ),
)

test.each(requests)(
  '%s reports that %s failed, and succeeds in the end',
  async (id, urlPattern, message, selector) => {
    const { page } = await openNext(withWidgets(...tools))
    await page.locator('.kesto-widget-onscreen-icon').first().waitFor()
    if (id === 'Analysis') await signIn(page)
    await page.clock.install()
    // On a busy machine, a layer of the map may be late, too. Ignore its message.
    const inTool = page.locator(':not([role=alertdialog] *)')
    const retryButton = page.getByRole('button', { name: 'Try again' }).and(inTool)
    let stopFailure = async () => {}
    for (const failure of failures) {
      if (failure === 'empty' && toolsAcceptingEmpty.includes(id)) continue
      // Start the next failure before the last one ends, so that no request succeeds in between.
      const next = await simulateFailure(page, urlPattern, failure)
      await stopFailure()
      stopFailure = next
      if (failure === failures[0]) await open(page, id)
      else {
        // Anything else that is late arrives by itself.
        await expect.poll(() => retryButton.count()).toBe(1)
        await retryButton.click()
      }
      if (failure === 'silence') await advanceToTimeout(page, async () => (await retryButton.count()) > 0)
      else await page.getByText(message).waitFor()
    }
    await stopFailure()
    // Some widgets try again by themselves after the map has moved or some time has passed.
    await retryButton.click({ timeout: 20_000 }).catch(() => {})
    await page.locator(selector).first().waitFor({ state: 'attached' })
    await expect.poll(() => retryButton.count()).toBe(0)
  },
)

test('image measurement reports every kind of failure, and succeeds in the end', async () => {
  const { page } = await openApplication('?config=configs/imagery.json')
  await page.getByRole('button', { name: 'Image Measurement' }).click()
  await page.getByRole('button', { name: 'Point', exact: true }).click()
  await page.clock.install()
  const retryButton = page.getByRole('button', { name: 'Try again' })
  for (const failure of failures) {
    const stopFailure = await simulateFailure(page, /\/measure\b/, failure)
    if (failure === failures[0]) await page.mouse.click(400, 300)
    else await retryButton.click()
    if (failure === 'silence') await advanceToTimeout(page, () => retryButton.isVisible())
    else await page.getByText('This could not be measured').waitFor()
    await stopFailure()
  }
  await page.mouse.click(450, 320)
  await page.getByText('X : -10,7').waitFor()
})

const names = readdirSync('app/widgets').filter((name) => existsSync(`app/widgets/${name}/Widget.ts`))

/** A dark color scheme, as a theme's style may have it. */
const dark = `:root {
  --kesto-accent: #6fb1ef; --kesto-accent-hover: #93c5f5; --kesto-accent-soft: #24405c; --kesto-on-accent: #10161d;
  --kesto-text: #eef1f5; --kesto-text-quiet: #aeb8c4; --kesto-text-disabled: #77828f;
  --kesto-background: #1e242c; --kesto-background-quiet: #262d36; --kesto-background-hover: #323b46;
  --kesto-border: #434e5b; --kesto-border-strong: #8590a0;
  --kesto-error: #ff9d94; --kesto-error-soft: #4a2220; --kesto-warning: #f0b45a; --kesto-success: #6fce96;
  color-scheme: dark;
}`

test('everyone can read and use the widgets that open in panels, even in dark colors', async () => {
  // Widgets that open directly on the map would cover the others.
  const inPanels = names.filter(
    (name) => !readFileSync(`app/widgets/${name}/manifest.json`, 'utf8').includes('"inPanel": false'),
  )
  const { page } = await openApplication('?find=1302 S Street, Lincoln', { config: withWidgets(...inPanels) })
  await page.locator('.kesto-widget-onscreen-icon').first().waitFor()
  await signIn(page)
  // With so many icons in one place, open panels would cover them.
  await page.addStyleTag({ content: '.kesto-widget-onscreen-icon { visibility: hidden }' })
  for (const name of inPanels) {
    await open(page, name)
    for (const [id, , , selector] of requests)
      if (id === name) await page.locator(selector).first().waitFor({ state: 'attached' })
    await page.waitForFunction("!document.querySelector('[aria-busy=true]')")
    await expectReadable(page, name, false)
    const style = await page.addStyleTag({ content: dark })
    await expectReadable(page, `${name}, dark`, true)
    await style.evaluate((node) => (node as Element).remove())
    await runInPage(page, `${getOpenCode(name)}; ${removeCode}`)
  }
}, 180_000)

test('widgets leave the map and the page as they found them', async () => {
  const { page, errors } = await openApplication('', { config: withWidgets(...names), bypassCSP: false })
  await page.locator('.kesto-widget-onscreen-icon').first().waitFor()
  const openAndClose = (id: string) =>
    runInPage<string>(
      page,
      `${getOpenCode(id)}
      const pause = (time) => new Promise((resolve) => setTimeout(resolve, time))
      for (let i = 0; i < 3; i++) {
        await manager.triggerWidgetOpen('${id}')
        await pause(20)
        ${closeCode}
      }
      await pause(150)
      const { layerIds, graphicsLayerIds, graphics, root } = _viewerMap
      return JSON.stringify({
        layers: [...layerIds, ...graphicsLayerIds],
        graphics: graphics.graphics.length,
        nodes: document.querySelectorAll('*').length,
        cursor: getComputedStyle(root).cursor,
      })`,
    )
  for (const name of names) {
    // At first, parts of a widget are still loading. Anything that it leaves behind adds up each time.
    let last = ''
    const change = async () => {
      const before = last
      last = await openAndClose(name)
      return last === before ? '' : `${name}: ${before} became ${last}`
    }
    await expect.poll(change).toBe('')
  }
  expect(errors).toEqual([])
})

test("a tool's settings page also opens after the tool", async () => {
  const { page } = await openApplication('', { config: withWidgets('DarUzuzur') })
  await page.waitForFunction('globalThis._viewerMap')
  const opens = runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
    const manager = WidgetManager.getInstance()
    const element = manager.appConfig.getConfigElementById('DarUzuzur')
    await manager.loadWidget(element)
    return !!(await manager.loadWidgetSettingPage(element))`,
  )
  expect(await opens).toBe(true)
})

test('the Stream widget says that the connection was lost, and shows live data as soon as it is back', async () => {
  const streamLayers = [{ layerId: 'buses', layerName: 'Buses', startStop: true }]
  const config = {
    ...town,
    map: { ...town.map, itemId: 'every-kind' },
    widgetOnScreen: {
      widgets: [
        {
          id: 'Stream',
          uri: 'widgets/Stream/Widget',
          position: { left: 60, top: 7 },
          config: { streamLayers },
        },
      ],
    },
  }
  const initScript = () => {
    const Original = WebSocket
    const state = Object.assign(globalThis, { isDown: false, sockets: [] as WebSocket[] })
    globalThis.WebSocket = class extends Original {
      constructor(url: string | URL) {
        super(state.isDown ? 'ws://localhost:1' : url)
        state.sockets.push(this)
      }
    }
  }
  const { page } = await openApplication('', { config, initScript })
  await page.locator('.kesto-widget-onscreen-icon').click()
  await page.getByText('Stop Streaming').waitFor()
  const lostMessage = page.getByText('The connection was lost.')
  const count = () => runInPage<number>(page, "return _viewerMap.getLayer('buses')?.graphics.length ?? 0")
  await expect.poll(count).toBe(24)
  await runInPage(page, 'isDown = true; for (const socket of sockets) socket.close()')
  await lostMessage.waitFor()
  await runInPage(page, "isDown = false; _viewerMap.getLayer('buses').clear()")
  await lostMessage.waitFor({ state: 'hidden' })
  await expect.poll(count).toBe(24)
})
