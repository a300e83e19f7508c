import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { makeMapElement } from 'kesto/testPage'
import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import type WidgetManager from 'kesto/WidgetManager'
import topic from 'toolkit/topic'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AttributeTableConfig, StoredEntry } from './AttributeTableConfig'
import nls from './nls/strings.json'
import VersionManager from './VersionManager'
import Widget from './Widget'
import './css/style.css'

let map: CorvaneMap
let widget: Widget | undefined
const mapPositions: Position[] = []
topic.subscribe('changeMapPosition', (position) => void mapPositions.push(position))

afterEach(() => {
  vi.restoreAllMocks()
  widget?.destroy()
  widget = undefined
  map.destroy()
  mapPositions.length = 0
})

async function open(
  webMap: object | string,
  config: AttributeTableConfig = {},
  element = {},
): Promise<Widget> {
  map = await openWebMap(webMap)
  document.getElementById(kestoConfig.layoutId)!.append(makeMapElement())
  const instance = new Widget({
    id: 'table',
    name: 'AttributeTable',
    nls,
    map,
    isOnScreen: true,
    inPanel: false,
    ...element,
    config: config as Record<string, unknown>,
    appConfig: { map: { position: { left: 0, right: 0 } } } as unknown as LiveAppConfig,
    widgetManager: {
      closeWidget: (target: Widget) => {
        target.setState('closed')
        target.onClose()
      },
    } as unknown as WidgetManager,
  })
  widget = instance
  instance.postCreate()
  instance.setPosition({ bottom: 0 })
  instance.startup()
  instance.setState('opened')
  instance.onOpen()
  return instance
}

const findAll = (selector: string) => [...widget!.domNode.querySelectorAll<HTMLElement>(selector)]
const bar = () => findAll('.kesto-widget-attributetable-bar')[0]!
const tabs = () => findAll('[role="tab"]').map(({ textContent }) => textContent)
const shownTab = () => findAll('[role="tab"][aria-selected="true"]')[0]?.textContent
const rows = () => findAll('.panel:not([hidden]) .body .row')
const tool = (text: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('.table-tools .tool, .table-menu > .item')].find(
    (button) => button.title === text || button.textContent === text,
  )!
/** Selects an item of the options menu. */
async function selectOption(text: string): Promise<void> {
  await userEvent.click(tool(nls.options))
  await userEvent.click(tool(text))
}
const sendLayer = (id: string) =>
  topic.publish('publishData', 'LayerList', 'list', { target: 'AttributeTable', layer: { id } })

test('the table opens from its bar, and the map shrinks until it closes', async () => {
  const { domNode } = await open('monuments')
  expect([domNode.offsetHeight, mapPositions]).toEqual([0, []])
  await userEvent.click(bar())
  expect(mapPositions).toEqual([{ bottom: domNode.offsetHeight }])
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  // Layers that are visible on the map have a tab.
  expect(tabs()).toEqual(['Monuments'])

  const { offsetHeight } = domNode
  findAll('.kesto-widget-attributetable-move')[0]!.focus()
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  expect(domNode.offsetHeight).toBe(offsetHeight + 48)
  await userEvent.click(tool(nls.closeMessage))
  expect([domNode.offsetHeight, mapPositions.at(-1), bar().ariaExpanded]).toEqual([0, { bottom: 0 }, 'false'])
  expect(document.activeElement).toBe(bar())
  await userEvent.click(bar())
  expect([domNode.offsetHeight, rows().length > 3]).toEqual([offsetHeight + 48, true])

  topic.publish('changeMapPosition', { left: 30, right: '9px' as never })
  expect(domNode.style.insetInlineStart).toBe('30px')
  expect(domNode.style.insetInlineEnd).toBe('0px')
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(mapPositions.at(-1)).toEqual({ bottom: domNode.offsetHeight })
  widget!.destroy()
  expect(mapPositions.at(-1)).toEqual({ bottom: 0 })
})

test('the table aligns with a map that a sidebar has already moved', async () => {
  const { domNode } = await open('monuments')
  domNode.remove()
  document.getElementById(kestoConfig.mapId)!.style.insetInlineStart = '380px'
  widget!.setPosition({ bottom: 0 })
  expect(domNode.style.insetInlineStart).toBe('380px')
})

test('shows the configured tabs, and opens one that can be closed whenever another widget sends a layer', async () => {
  const entry = (id: string, show: boolean) => ({ id, name: id.toUpperCase(), show, layer: {} })
  const layerInfos = [entry('monuments-0', true), entry('monuments-2', false), entry('gone', true)]
  await open('monuments', { layerInfos, initiallyExpand: true })
  await expect.poll(tabs).toEqual(['MONUMENTS-0'])
  for (const _ of [1, 2]) {
    sendLayer('monuments-3')
    await expect.poll(shownTab).toBe('From an old server')
    // The focus moves to the tab, for keyboard users.
    await expect.poll(() => document.activeElement?.textContent).toBe('From an old server')
    await expect.poll(() => rows().length).toBeGreaterThan(3)
    sendLayer('monuments-3')
    sendLayer('monuments-0')
    await expect.poll(shownTab).toBe('MONUMENTS-0')
    expect(tabs()).toHaveLength(2)
    await userEvent.click(findAll('.table-tabs .close')[0]!)
    expect(tabs()).toEqual(['MONUMENTS-0'])
  }
  const isNoticeVisible = () => page.getByText(nls.noTables).query()?.checkVisibility()
  expect(isNoticeVisible()).toBe(false)
  map.removeLayer(map.getLayer('monuments-0')!)
  await expect.poll(tabs).toEqual([])
  expect(isNoticeVisible()).toBe(true)
  expect(tool(nls.filterByExtent).disabled).toBe(true)
})

test('closing a table from the widget pool closes the widget, which then ignores layers that are sent to it', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const instance = await open('monuments', {}, { isOnScreen: false })
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  expect(bar().hidden).toBe(true)
  await userEvent.click(tool(nls.closeMessage))
  expect([instance.state, instance.showing]).toEqual(['closed', false])
  sendLayer('monuments-3')
  expect(warn).toHaveBeenCalledWith('Please open Attribute Table!')
  expect(tabs()).toEqual(['Monuments'])
})

test('edits by other tools appear at once, or when a closed table opens again', async () => {
  await open('demonstration', { initiallyExpand: true })
  await expect.poll(tabs).toContain('Citizen Requests')
  const layer = map.getLayer('requests') as FeatureLayer
  // Add a separate request, because other tests read the existing ones.
  const request = new Graphic(map.extent.getCenter(), null, { KIND: 2, DESCRIPTION: 'Flickers' })
  const [added] = (await layer.applyEdits([request])).adds
  layer.setDefinitionExpression(`OBJECTID = ${added!.objectId}`)
  await userEvent.click(
    findAll('[role="tab"]').find(({ textContent }) => textContent === 'Citizen Requests')!,
  )
  const text = () => rows().map(({ textContent }) => textContent)
  await expect.poll(text).toEqual([expect.stringContaining('Flickers')])
  const save = (DESCRIPTION: string) => {
    request.attributes['DESCRIPTION'] = DESCRIPTION
    return layer.applyEdits(null, [request])
  }
  await save('Seen by a neighbour')
  await expect.poll(text).toEqual([expect.stringContaining('Seen by a neighbour')])
  await userEvent.click(bar())
  await save('Mended')
  await userEvent.click(bar())
  await expect.poll(text).toEqual([expect.stringContaining('Mended')])

  // The marker of a selected record moves with it.
  const markedX = () =>
    map.graphicsLayerIds
      .map((id) => map.getLayer(id) as GraphicsLayer)
      .filter(({ declaredClass }) => declaredClass.endsWith('.GraphicsLayer'))
      .flatMap(({ graphics }) => graphics.map(({ geometry }) => Math.round((geometry as Point).x)))
  const { x } = map.extent.getCenter()
  await userEvent.click(rows()[0]!)
  await expect.poll(markedX).toEqual([Math.round(x)])
  request.setGeometry(map.extent.getCenter().offset(100, 0))
  await layer.applyEdits(null, [request])
  await expect.poll(markedX).toEqual([Math.round(x + 100)])
  await layer.applyEdits(null, null, [request])
})

test('a temporarily hidden layer has a tab, and markers are hidden with their layer, whichever tab is active', async () => {
  const instance = await open('demonstration')
  const layerInfos = await LayerInfos.getInstance(map, map.itemInfo)
  const requests = layerInfos.getLayerInfoById('requests')!
  const visibilityOverrides = new LayerVisibilityOverrides()
  visibilityOverrides.set(requests, false)
  await instance._openTable()
  expect(tabs()).toContain('Citizen Requests')
  visibilityOverrides.restore()

  const selectTab = (name: string) =>
    userEvent.click(findAll('[role="tab"]').find(({ textContent }) => textContent === name)!)
  await selectTab('Citizen Requests')
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  await userEvent.click(rows()[1]!)
  const getMarkerVisibility = () =>
    map.graphicsLayerIds
      .map((id) => map.getLayer(id) as GraphicsLayer)
      .filter(({ declaredClass, graphics }) => declaredClass.endsWith('.GraphicsLayer') && graphics.length)
      .map(({ visible }) => visible)
  await expect.poll(getMarkerVisibility).toEqual([true])
  await selectTab('Building Projects')
  for (const isShown of [false, true]) {
    requests.setTopLayerVisible(isShown)
    expect(getMarkerVisibility()).toEqual([isShown])
  }
})

test('the tools are enabled according to the table, its selected rows, and its layer', async () => {
  await open('demonstration', { initiallyExpand: true })
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  await userEvent.click(
    findAll('[role="tab"]').find(({ textContent }) => textContent === 'Citizen Requests')!,
  )
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  const names = [
    nls.showSelectedRecords,
    nls.showRelatedRecords,
    nls.columns,
    nls.exportAll,
    nls.filterByExtent,
    nls.zoomto,
  ]
  const getEnabled = () => names.map((name) => !!tool(name) && !tool(name).disabled)
  await userEvent.click(tool(nls.options))
  expect(getEnabled()).toEqual([false, false, true, true, true, false])
  await userEvent.keyboard('{Escape}')
  await userEvent.click(rows()[1]!)
  await userEvent.click(tool(nls.options))
  await expect.poll(getEnabled).toEqual([true, true, true, false, true, true])
  expect(tool(nls.exportSelected).disabled).toBe(false)
  await userEvent.keyboard('{Escape}')

  const layerInfos = await LayerInfos.getInstance(map, map.itemInfo)
  const requests = layerInfos.getLayerInfoById('requests')!
  requests.setTopLayerVisible(false)
  expect(tool(nls.zoomto).disabled).toBe(true)
  requests.setTopLayerVisible(true)
  expect(tool(nls.zoomto).disabled).toBe(false)

  await selectOption(nls.showSelectedRecords)
  await expect.poll(() => rows()).toHaveLength(1)
  await selectOption(nls.showAllRecords)
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  await selectOption(nls.showRelatedRecords)
  await expect.poll(shownTab).toBe('Comments')
  await expect
    .poll(() => findAll('.panel:not([hidden])')[0]!.textContent)
    .toMatch(/selected|No related records/)
  expect(tool(nls.zoomto).disabled && tool(nls.filterByExtent).disabled).toBe(true)
  widget!.showRelatedRecordsFromPopup(requests, [1])
  await expect.poll(() => tabs().filter((name) => name === 'Comments')).toHaveLength(1)
})

test('related records are shown from all related tables, even those that aren’t on the map', async () => {
  const service = `${inject('services')}/server/rest/services/Districts/FeatureServer`
  await open({
    baseMap: {},
    operationalLayers: [
      { id: 'districts', title: 'Districts', layerType: 'OrluneFeatureLayer', url: `${service}/0` },
    ],
    tables: [{ id: 'votes', title: 'Votes', url: `${service}/2` }],
  })
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  widget!.showRelatedRecordsFromPopup(model.getLayerInfoById('districts')!, [1])
  await expect.poll(tabs).toEqual(expect.arrayContaining(['Budgets', 'Votes']))
})

test('an incomplete filter is refused, and a complete one appears again when the dialog reopens', async () => {
  await open('monuments', { initiallyExpand: true })
  await expect.poll(() => rows().length).toBeGreaterThan(3)
  const findInDialog = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(`.kesto-popup ${selector}`)].filter(
      (node) => node.offsetHeight,
    )
  const pressButton = async (text: string) => {
    await expect.poll(() => findInDialog('button').some(({ textContent }) => textContent === text)).toBe(true)
    await userEvent.click(findInDialog('button').findLast(({ textContent }) => textContent === text)!)
  }
  const valueInput = () => findInDialog('input[type="text"]').at(-1) as HTMLInputElement
  await selectOption(nls.filter)
  await pressButton('Add expression')
  await pressButton(nls.ok)
  await expect.poll(() => findInDialog('.content').at(-1)!.textContent).toContain(nls.setFilterTip)
  await pressButton('OK')
  await expect.poll(() => document.querySelectorAll('.kesto-popup')).toHaveLength(1)
  await userEvent.fill(valueInput(), 'Union Church')
  await pressButton(nls.ok)
  await expect.poll(() => findAll('.footer')[0]!.textContent).toContain('56')
  await expect.poll(() => rows()[0]!.textContent).toContain('Union Church')
  await expect.poll(() => document.querySelectorAll('.kesto-popup')).toHaveLength(0)
  await selectOption(nls.filter)
  await expect.poll(() => valueInput()?.value).toBe('Union Church')
  await pressButton(nls.cancel)
})

test('if the first load fails, an error is shown, and the user can try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open('monuments')
  const getInstance = vi.spyOn(LayerInfos, 'getInstance').mockRejectedValue(new Error('No layers today.'))
  await userEvent.click(bar())
  await expect.poll(() => findAll('.toolkit-loading')[0]?.textContent).toContain('No layers today.')
  getInstance.mockRestore()
  await userEvent.click(findAll('.toolkit-loading button')[0]!)
  await expect.poll(() => rows().length).toBeGreaterThan(3)
})

test('layers whose service fails have tabs, and can be loaded once it is back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open('where-people-live')
  const { fetch } = window
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const isBroken = /Land\/MapServer\/layers/.test(input instanceof Request ? input.url : String(input))
    return isBroken ? Promise.resolve(new Response('', { status: 500 })) : fetch(input, init)
  })
  await userEvent.click(bar())
  const tab = () => findAll('[role=tab]').find(({ textContent }) => textContent === 'States')
  await expect.poll(tab).toBeTruthy()
  await userEvent.click(tab()!)
  const findRetryButton = () => findAll('.toolkit-loading button').find((button) => button.checkVisibility())
  await expect.poll(findRetryButton).toBeTruthy()
  fetchSpy.mockRestore()
  await userEvent.click(findRetryButton()!)
  await expect.poll(() => rows().some(({ textContent }) => textContent.includes('Arizona'))).toBe(true)
})

test.for<AttributeTableConfig>([{}, { layerInfos: [{ id: 'monuments-2', show: true }] }])(
  'the table of a result that was replaced shows the latest one, with the settings %o',
  async (config) => {
    await open('monuments', config)
    const { default: Layer } = await import('corvane/layers/FeatureLayer')
    const replaceResult = (NAME: string) => {
      const previous = map.getLayer('result')
      if (previous) map.removeLayer(previous)
      const fields = [
        { name: 'OBJECTID', type: 'corvaneFieldTypeOID' },
        { name: 'NAME', type: 'corvaneFieldTypeString' },
      ]
      const layerDefinition = { geometryType: 'corvaneGeometryPoint' as const, fields }
      const features = [{ geometry: { x: 0, y: 0 }, attributes: { OBJECTID: 1, NAME } }]
      map.addLayer(new Layer({ layerDefinition, featureSet: { features } }, { id: 'result' }))
    }
    const text = () => rows().map(({ textContent }) => textContent)
    replaceResult('Mill')
    sendLayer('result')
    await expect.poll(text).toEqual([expect.stringContaining('Mill')])
    await userEvent.click(bar())
    replaceResult('Chapel')
    await userEvent.click(bar())
    await expect.poll(text).toEqual([expect.stringContaining('Chapel')])
    // While the task runs again, the result is gone.
    map.removeLayer(map.getLayer('result')!)
    await expect.poll(text).not.toEqual([expect.stringContaining('Chapel')])
    replaceResult('Tower')
    await expect.poll(text).toEqual([expect.stringContaining('Tower')])
  },
)

test('older configurations are upgraded', () => {
  const upgrade = (version: string | undefined) => new VersionManager().upgrade({}, version, '2.0')
  expect(upgrade(undefined)).toEqual({ initiallyExpand: false, filterByMapExtent: true })
  expect(upgrade('1.3')).toEqual({ filterByMapExtent: true })
  expect(upgrade('2.0')).toEqual({})
})

test.each<[string, StoredEntry, string[]]>([
  [
    'settings for another map that has a layer with the same ID',
    { id: 'monuments-0', name: 'Trees', show: true, layer: { url: '/trees/0' } },
    ['Monuments'],
  ],
  [
    'settings for another map',
    { id: 'trees', name: 'Trees', show: true, layer: { url: '/trees/0' } },
    ['Monuments'],
  ],
  [
    'settings for this layer, although its service has moved',
    { id: 'monuments-0', name: 'Monuments', show: false, layer: { url: '/old/0' } },
    [],
  ],
  ['settings that contain only the layer’s ID', { id: 'monuments-2', show: true }, ['Without sorting']],
])('stored settings apply only to the layer that they were made for: %s', async (_, entry, expected) => {
  await open('monuments', { layerInfos: [entry], initiallyExpand: true })
  await vi.waitUntil(() => widget!.pages)
  await expect.poll(tabs).toEqual(expected)
})

test('a new layer with the title of a removed one has a tab, and so does a renamed layer', async () => {
  const url = `${inject('services')}/server/rest/services/Heritage/FeatureServer/2`
  const renamed = { id: 'monuments-2', name: 'Unsorted', show: true, layer: { url } }
  const removed = { id: 'last-year', name: 'Monuments', show: true, layer: { url: '/old/0' } }
  await open('monuments', { layerInfos: [renamed, removed], initiallyExpand: true })
  await expect.poll(tabs).toEqual(['Without sorting', 'Monuments'])
  expect(document.body.textContent).not.toContain('Not on this map')
})
