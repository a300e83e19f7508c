import ServiceError from 'corvane/io/ServiceError'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage, { setDirection } from 'kesto/testPage'
import type WidgetManager from 'kesto/WidgetManager'
import topic from 'toolkit/topic'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { LayerListConfig } from './LayerListConfig'
import nls from './nls/strings.json'
import PopupMenuInfo from './PopupMenuInfo'
import Widget from './Widget'
import templateString from './Widget.html?raw'
import './css/style.css'

const services = inject('services')
const server = `${services}/server/rest/services`

const opened: Widget[] = []
afterEach(() => {
  vi.restoreAllMocks()
  setDirection('ltr')
  for (const widget of opened.splice(0)) {
    widget.destroy()
    widget.map.destroy()
  }
})

interface WidgetOptions {
  config?: LayerListConfig
  /** The application's attribute table widgets. */
  tables?: object[]
}

function showWidget(
  map: CorvaneMap,
  { config = { showLegend: true }, tables = [] }: WidgetOptions = {},
): Widget {
  const appConfig = { portalUrl: `${services}/portal`, getConfigElementsByName: () => tables }
  const widget = new Widget({
    id: 'list',
    name: 'LayerList',
    nls,
    templateString,
    map,
    config,
    class: 'kesto-widget',
    appConfig: appConfig as unknown as LiveAppConfig,
    widgetManager: { triggerWidgetOpen: async () => widget } as unknown as WidgetManager,
  })
  opened.push(widget)
  const frame = document.createElement('div')
  frame.style.cssText =
    'position: absolute; inset: 0 auto auto 0; width: 360px; height: 650px; overflow: auto'
  kestoLayout().append(frame)
  frame.append(widget.domNode)
  widget.setState('opened')
  widget.startup()
  return widget
}

const kestoLayout = () => document.getElementById(kestoConfig.layoutId)!

async function open(webMap: string, options?: WidgetOptions): Promise<Widget> {
  const style = 'position: absolute; inset: 0 0 0 auto; width: 600px; height: 600px'
  const widget = showWidget(await openWebMap(webMap, style), options)
  await expect.poll(() => widget.layerListView).toBeTruthy()
  return widget
}

const rowOf = (id: string) => document.querySelector<HTMLElement>(`[layerTrNodeId="${id}"]`)!
const findInRow = (id: string, selector: string) => rowOf(id).querySelector<HTMLElement>(selector)!
const topRows = () =>
  [...document.querySelectorAll('.layers-list-body > .layer-row')].map((row) =>
    row.getAttribute('layerTrNodeId'),
  )
const openMenus = () =>
  [...document.querySelectorAll<HTMLElement>('.drop-menu')].filter((menu) => menu.offsetHeight)
async function openMenu(id: string): Promise<HTMLElement> {
  await userEvent.click(findInRow(id, '.kesto-icon-btn'))
  await expect.poll(() => findInRow(id, '.drop-menu')?.offsetHeight).toBeTruthy()
  return findInRow(id, '.drop-menu')
}
const items = (menu: HTMLElement) =>
  [...menu.querySelectorAll<HTMLElement>('.menu-item')]
    .filter((item) => item.offsetHeight)
    .map((item) => `${item.ariaDisabled ? 'no ' : ''}${item.getAttribute('itemId')}`)
const selectItem = (menu: HTMLElement, key: string) =>
  userEvent.click(menu.querySelector(`[itemId="${key}"]`)!)

test('turns layers on and off, follows changes by others, and dims layers whose parent is off', async () => {
  const { map } = await open('every-kind')
  const land = map.getLayer('land') as OrluneDynamicMapServiceLayer
  // On a busy machine, some layers load late.
  await expect.poll(topRows).toHaveLength(11)
  const rows = [...document.querySelectorAll('.layer-row')]
  await userEvent.click(findInRow('land', '.div-content'))
  await userEvent.click(findInRow('land', '.checkbox'))
  expect([land.visible, rowOf('land').ariaChecked, rowOf('land').ariaExpanded]).toEqual([
    false,
    'false',
    'true',
  ])
  const isDimmed = (id: string) => rowOf(id).classList.contains('parent-hidden')
  expect([isDimmed('land'), isDimmed('land_5'), isDimmed('land_7'), rowOf('land_5').ariaChecked]).toEqual([
    ...[false, true, true, 'true'],
  ])
  land.show()
  expect([rowOf('land').ariaChecked, isDimmed('land_7')]).toEqual(['true', false])
  await userEvent.click(findInRow('land_5', '.checkbox'))
  expect([isDimmed('land_5'), isDimmed('land_7'), land.visibleLayers.includes(7)]).toEqual([
    false,
    true,
    false,
  ])
  // The rows were updated, not recreated.
  expect(rows.every((row) => row.isConnected)).toBe(true)

  await userEvent.click(findInRow('atlas', '.checkbox'))
  map.removeLayer(land)
  await expect.poll(() => rowOf('land')).toBeNull()
  expect(document.activeElement).toBe(rowOf('atlas'))
  expect(document.querySelector('[aria-expanded="true"]')).toBeNull()
})

test('a legend is requested only once, when its layer is first expanded', async () => {
  const { operLayerInfos } = await open('every-kind')
  const draw = vi.spyOn(operLayerInfos!.getLayerInfoById('requests')!, 'drawLegends')
  const legend = () => rowOf('requests').nextElementSibling!.querySelector('.legends-div svg')
  expect(legend()).toBeNull()
  for (const isVisible of [true, false, true]) {
    await userEvent.click(findInRow('requests', '.showLegend-div'))
    await expect.poll(() => !!legend()?.checkVisibility()).toBe(isVisible)
  }
  expect(draw).toHaveBeenCalledTimes(1)
  expect(rowOf('comments').hasAttribute('aria-expanded')).toBe(false)
})

test('lists layers that failed to load, and requests a failed legend again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { fetch } = window
  let failingUrls = /legend|CitizenRequests/
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation((...request) => {
    const url = String(request[0] instanceof Request ? request[0].url : request[0])
    return failingUrls.test(url) ? Promise.reject(new TypeError('Failed to fetch')) : fetch(...request)
  })
  await open('demonstration')
  const missing = [...document.querySelectorAll('.missing > li')].map((line) => line.textContent)
  expect(missing).toEqual([`Citizen Requests${nls.missing}`])
  for (const id of ['land', 'land_2']) await userEvent.click(findInRow(id, '.div-content'))
  await userEvent.click(findInRow('land_4', '.div-content'))
  const legend = rowOf('land_4').nextElementSibling!.querySelector('.legends-div')!
  await expect.poll(() => getComputedStyle(legend, '::before').content).toContain(nls.legendFailed)
  // Keep the layer unavailable, because its new row would move the others during a click.
  failingUrls = /CitizenRequests/
  for (const _ of ['fold', 'unfold']) await userEvent.click(findInRow('land_4', '.div-content'))
  await expect.poll(() => legend.textContent).toContain('Arterial')

  // The map keeps requesting the layer, too.
  fetchSpy.mockRestore()
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => document.querySelector('.missing > li')).toBeNull()
  expect(rowOf('requests').textContent).toContain('Citizen Requests')
})

test('keys navigate the tree, mirrored on right-to-left pages', async () => {
  for (const direction of ['ltr', 'rtl'] as const) {
    setDirection(direction)
    const { map } = await open('every-kind')
    const [expandKey, collapseKey] = direction === 'ltr' ? ['Right', 'Left'] : ['Left', 'Right']
    const getFocusedId = () => document.activeElement!.getAttribute('layerTrNodeId')
    rowOf('states').focus()
    await userEvent.keyboard(`{ArrowDown}{ArrowDown}`)
    expect(getFocusedId()).toBe('land')
    await userEvent.keyboard(`{Arrow${expandKey}}{Arrow${expandKey}}`)
    expect(getFocusedId()).toBe('land_0')
    await userEvent.keyboard(`{Arrow${collapseKey}} `)
    expect([getFocusedId(), map.getLayer('land')!.visible]).toEqual(['land', false])
    await userEvent.keyboard(`{Arrow${collapseKey}}{ArrowDown}`)
    expect(getFocusedId()).toBe('atlas')
    await userEvent.keyboard('{Home}{Tab}{Enter}')
    await expect.poll(() => document.activeElement!.getAttribute('itemId')).toBe('zoomto')
    await userEvent.keyboard('{Escape}')
    expect(document.activeElement).toBe(findInRow('buses', '.kesto-icon-btn'))
  }
})

test('moves layers among those of their type, and keeps them expanded', async () => {
  const { map } = await open('every-kind')
  const before = topRows()
  expect(before.slice(6, 10)).toEqual(['states', 'population', 'land', 'atlas'])
  await userEvent.click(findInRow('land', '.div-content'))
  await selectItem(await openMenu('land'), 'moveup')
  expect(topRows().slice(6, 10)).toEqual(['states', 'land', 'population', 'atlas'])
  expect(map.layerIds.indexOf('land')).toBeGreaterThan(map.layerIds.indexOf('population'))
  expect([rowOf('land').ariaExpanded, findInRow('land_0', '.div-content').offsetHeight > 0]).toEqual([
    'true',
    true,
  ])
  expect([openMenus(), document.activeElement]).toEqual([[], findInRow('land', '.kesto-icon-btn')])
  await selectItem(await openMenu('land'), 'movedown')
  expect(topRows()).toEqual(before)
  // The top image layer can't move above the feature layers.
  expect(items(await openMenu('states'))).toContain('no moveup')
})

test('each type of layer has its own menu items', async () => {
  await open('every-kind', { tables: [{ id: 'table', visible: true }] })
  for (const id of ['land', 'land_5', 'states', 'atlas']) await userEvent.click(findInRow(id, '.div-content'))
  const itemsById: Record<string, string> = {}
  for (const id of ['requests', 'land', 'land_5', 'land_6', 'atlas_0', 'comments']) {
    itemsById[id] = items(await openMenu(id)).join(' ')
    await userEvent.keyboard('{Escape}')
  }
  expect(itemsById).toEqual({
    requests: 'zoomto transparency controlPopup moveup movedown table url',
    land: 'zoomto transparency moveup movedown url',
    land_5: 'url',
    land_6: 'zoomto controlPopup table url',
    atlas_0: 'url',
    comments: 'table url',
  })
  expect(findInRow('states_0', '.kesto-icon-btn').offsetHeight).toBe(0)
  const link = findInRow('land_6', '.menu-item-description') as HTMLAnchorElement
  expect([link.href, link.target]).toEqual([`${server}/Planning/LandAndBuildings/MapServer/6`, '_blank'])
})

test('shows why a layer can’t be drawn, until it can', async () => {
  const { map } = await open('demonstration')
  const land = map.getLayer('land')!
  land._setDrawingResult(new Error('The service is resting.'))
  expect(rowOf('land').textContent).toContain('drawn right now: The service is resting.')
  expect(rowOf('land').ariaDescription).toContain('The service is resting.')
  land._setDrawingResult(new ServiceError('It could not be done.', 400, ['The data source is locked.']))
  expect(rowOf('land').textContent).toContain('It could not be done. The data source is locked.')
  land._setDrawingResult()
  expect(rowOf('land').textContent).not.toContain('right now')
})

test('lists all layers, even if their layer objects have already been requested', async () => {
  const { map, operLayerInfos } = await open('demonstration')
  const count = document.querySelectorAll('[layerTrNodeId]').length
  const requests: Promise<unknown>[] = []
  operLayerInfos!.traversal((info) => void requests.push(info.getLayerObject()))
  await Promise.allSettled(requests)
  const second = showWidget(map)
  await expect.poll(() => second.domNode.querySelectorAll('[layerTrNodeId]').length).toBe(count)
})

test('opens only one menu at a time, even if layers respond late', async () => {
  await open('demonstration')
  const resolvers: (() => void)[] = []
  const original = PopupMenuInfo.prototype.getDeniedItems
  vi.spyOn(PopupMenuInfo.prototype, 'getDeniedItems').mockImplementation(async function (
    this: PopupMenuInfo,
  ) {
    await new Promise<void>((resolve) => resolvers.push(resolve))
    return original.call(this)
  })
  const [first, second, third] = topRows() as [string, string, string]
  for (const id of [first, first, second]) await userEvent.click(findInRow(id, '.kesto-icon-btn'))
  await expect.poll(() => resolvers.length).toBe(2)
  for (const resolve of resolvers) resolve()
  await expect.poll(() => openMenus().length).toBe(1)
  expect(openMenus()).toEqual([findInRow(second, '.drop-menu')])
  vi.mocked(PopupMenuInfo.prototype.getDeniedItems).mockRestore()

  // Turning layers on or off keeps the menu open, but clicking a row closes it.
  await userEvent.click(findInRow(first, '.checkbox'))
  expect(openMenus()).toHaveLength(1)
  await userEvent.click(findInRow(first, '.div-content'))
  expect(openMenus()).toHaveLength(0)
  await openMenu(second)
  await userEvent.keyboard('{Escape}')
  expect(openMenus()).toHaveLength(0)

  // After a failure the next click tries again.
  vi.spyOn(PopupMenuInfo, 'create').mockRejectedValueOnce(new Error('no'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await userEvent.click(findInRow(third, '.kesto-icon-btn'))
  const loading = findInRow(third, '.kesto-loading-indicator')
  await expect.poll(() => loading.style.display).toBe('none')
  await openMenu(third)
})

test('the transparency slider changes the layer while it is dragged, and stays open', async () => {
  const { map } = await open('demonstration')
  const layer = map.getLayer('projects') as FeatureLayer
  layer.setOpacity(0.4)
  const menu = await openMenu('projects')
  await selectItem(menu, 'transparency')
  const slider = menu.querySelector('input')!
  expect(slider.valueAsNumber).toBe(60)
  await userEvent.dragAndDrop(slider, document.body, {
    sourcePosition: { x: slider.offsetWidth * 0.6, y: 12 },
    targetPosition: { x: 5, y: 600 },
  })
  expect([layer.opacity, slider.offsetHeight > 0]).toEqual([1, true])
  await selectItem(menu, 'transparency')
  expect([slider.offsetHeight, openMenus()]).toEqual([0, [menu]])
})

test('turns a layer’s pop-ups on and off, and opens the layer in the attribute table', async () => {
  const { map } = await open('demonstration', { tables: [{ id: 'table' }] })
  const layer = map.getLayer('projects') as FeatureLayer
  const template = layer.infoTemplate
  await selectItem(await openMenu('projects'), 'controlPopup')
  expect(layer.infoTemplate).toBeNull()
  const menu = await openMenu('projects')
  expect(menu.querySelector('[itemId="controlPopup"]')!.textContent).toBe('Enable Pop-up')
  await selectItem(menu, 'controlPopup')
  await expect.poll(() => layer.infoTemplate).toBe(template)

  const published: unknown[] = []
  const handle = topic.subscribe('publishData', (_name, _id, data) => published.push(data))
  await selectItem(await openMenu('projects'), 'table')
  await expect.poll(() => published).toMatchObject([{ target: 'AttributeTable', layer: { id: 'projects' } }])
  handle.remove()
})

test('zooms to a layer', async () => {
  // Other tests add distant features to most layers, but not to this one.
  const { map } = await open('monuments')
  await map.setLevel(2)
  await selectItem(await openMenu('monuments-0'), 'zoomto')
  await expect.poll(() => map.getLevel()).toBeGreaterThan(10)
})

test('lists only the operational layers of a map that was made without a web map', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 600px'
  freshPage().append(container)
  const map = new CorvaneMap(container)
  const layers = Object.entries({ base: 'Light', 'cities of.the: world': 'World' }).map(([id, service]) =>
    Object.assign(new OrluneDynamicMapServiceLayer(`${server}/${service}/MapServer`, { id }), {
      isOperationalLayer: id !== 'base',
    }),
  )
  map.addLayers(layers)
  await expect.poll(() => layers.every((layer) => layer.loaded)).toBe(true)
  showWidget(map, { config: { contextMenu: {} } })
  await expect.poll(topRows).toEqual(['cities of.the: world'])
  // The layer has nothing to expand, and no menu.
  expect(findInRow('cities of.the: world_0', '.kesto-icon-btn').offsetParent).toBeNull()
  expect(rowOf('cities of.the: world_0').hasAttribute('aria-expanded')).toBe(false)
})
