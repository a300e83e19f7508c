import type CorvaneMap from 'corvane/map'
import type SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import type { Position } from 'kesto/AppConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import { beforeEach, expect, inject, it, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import openWidget, { openSetting } from '../openWidget.fixture'
import getMenuPlacement from './getMenuPlacement'
import type { SearchConfig } from './SearchConfig'
import type Setting from './setting/Setting'
import utils from './utils'
import VersionManager from './VersionManager'
import type Widget from './Widget'

const server = `${inject('services')}/server/rest/services`
const world = `${server}/World/GeocodeServer`
const states = `${server}/Settlement/Land/MapServer/0`
const placeSource = {
  type: 'locator',
  url: world,
  name: 'Places',
  singleLineFieldName: 'SingleLine',
} as const
const stateSource = { type: 'query', url: states, name: '<i>States</i>', displayField: 'NAME' } as const
const unresponsive = { type: 'query', url: `${server}/Nowhere/MapServer/0`, name: 'Nowhere' } as const

beforeEach(() => void freshPage())

const openMap = () => openWebMap('where-people-live', 'width: 700px; height: 500px')

async function open(config: SearchConfig, map?: CorvaneMap): Promise<Widget> {
  const widget = await openWidget<Widget>('Search', { map: map ?? (await openMap()), config })
  await vi.waitUntil(() => widget.searchControl)
  return widget
}

const textsOf = (widget: Widget, selector: string) =>
  [...widget.domNode.querySelectorAll<HTMLElement>(selector)].map((node) => node.textContent!.trim())
const itemSelector = '.results [role=menuitem]'

test.each([
  [
    'no old settings',
    undefined,
    { showInfoWindowOnSelect: false },
    { sources: [], showInfoWindowOnSelect: false },
  ],
  [
    'geocoders',
    '1.2',
    { geocoder: { orluneGeocoder: true, maxLocations: 10, geocoders: [{ url: 'a', sourceCountry: 'FI' }] } },
    {
      upgradeFromGeocoder: true,
      sources: [
        { name: 'Corvane World Geocoder', singleLineFieldName: 'SingleLine', maxResults: 10 },
        {
          url: 'a',
          type: 'locator',
          countryCode: 'FI',
          maxResults: 10,
          maxSuggestions: 6,
          zoomScale: 50_000,
        },
      ],
    },
  ],
  [
    'handwritten sources',
    undefined,
    { allPlaceholder: 'Find', sources: [{ ...placeSource, maxSuggestions: 0 }] },
    { allPlaceholder: 'Find', sources: [{ ...placeSource, maxSuggestions: 6 }] },
  ],
])('a configuration with %s is upgraded', (_, version, config, expected) => {
  const manager = new VersionManager()
  const storedVersion = version ?? manager.versionOf(config as SearchConfig)
  expect(manager.upgrade(config as SearchConfig, storedVersion, '2.0')).toMatchObject(expected)
})

test.each([
  [
    { top: 60, bottom: 100 },
    { isAbove: false, height: 688 },
  ],
  [
    { top: 700, bottom: 740 },
    { isAbove: true, height: 688 },
  ],
])('a menu next to the box %o opens where it has enough room', (box, expected) => {
  expect(getMenuPlacement(box, { top: 0, bottom: 800 })).toEqual(expected)
})

it('searches the sources of the web map and the portal if none are configured', async () => {
  const { searchControl: control } = await open({})
  expect(control!.sources.map(({ name }) => name)).toEqual(['States', 'World'])
  expect(control!.sources[0]).toMatchObject({ searchFields: ['NAME'], placeholder: 'Find a state' })
  expect(control!.activeSourceIndex).toBe('all')
  expect(utils.getGeocoderName(world)).toBe('World')
  const upgraded = await open({ sources: [placeSource], upgradeFromGeocoder: true })
  expect(upgraded.searchControl!.sources.map(({ name }) => name)).toEqual(['States', 'Places'])
})

it('names a source after its service, and doesn’t use the pop-up of another layer with the same ID', async () => {
  const sources = [
    { type: 'query', url: states, layerId: 'cities_0' } as const,
    { type: 'locator', url: world } as const,
  ]
  const { searchControl } = await open({ sources })
  expect(searchControl!.sources.map(({ name }) => name)).toEqual(['States', 'World'])
  expect(searchControl!.sources[0]!.infoTemplate).toMatchObject({ info: { title: 'States: {NAME}' } })
})

it('lists results by source, and lets the user go from one to the next', async () => {
  const missing = { ...placeSource, url: `${server}/Nowhere/GeocodeServer`, name: 'Gone' }
  const widget = await open({ sources: [placeSource, { ...stateSource, maxResults: 2 }, missing] })
  const { searchControl: control, map, results } = widget
  await userEvent.fill(control!.inputNode, 'new')
  await userEvent.keyboard('{Enter}')
  await vi.waitUntil(() => results.isOpen)
  expect(textsOf(widget, '.results .menuHeader')).toEqual(['Places', 'States'])
  const stateItems = widget.domNode.querySelectorAll<HTMLElement>(`${itemSelector}[data-source-index="1"]`)
  expect(stateItems).toHaveLength(2)
  expect(textsOf(widget, '.results .searchFailures')[0]).toContain("“Gone” didn't respond.")
  expect(stateItems[0]!.querySelector('strong')!.textContent).toBe('New')

  stateItems[0]!.focus()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  const name = stateItems[1]!.textContent!
  expect(textsOf(widget, '.result-item-selected')).toEqual([name])
  const popup = map.infoWindow.domNode
  await vi.waitUntil(() => !popup.hidden && popup.textContent!.includes(name))
  // The pop-up lists all attributes, formatted for users.
  expect(popup.textContent).toMatch(/States: New .*Towns\d/s)
  // The fill is transparent, so that the map below it stays visible.
  expect((control!.highlightGraphic!.symbol as SimpleFillSymbol).color!.a).toBeLessThan(0.3)

  map.infoWindow.hide()
  await vi.waitUntil(() => !control!.highlightGraphic)
  expect(textsOf(widget, '.result-item-selected')).toEqual([])

  control!.inputNode.focus()
  results.collapse(false)
  await userEvent.keyboard('{Escape}')
  expect(results.isOpen).toBe(false)
  await userEvent.type(control!.inputNode, 'x')
  expect(textsOf(widget, itemSelector)).toEqual([])
})

it('searches the other sources if one doesn’t respond, and says which one', async () => {
  const widget = await open({ sources: [unresponsive, stateSource] })
  expect(widget.searchControl!.sources).toHaveLength(1)
  expect(textsOf(widget, '.notice')[0]).toContain('Nowhere')
  await userEvent.click(widget.domNode.querySelector('.notice button')!)
  await vi.waitUntil(() => textsOf(widget, '.notice')[0]!.includes('Nowhere'))
})

it.each([
  ['as soon as it responds', false],
  ['even if it has failed', true],
])('searches a slow source %s', async (_, fails) => {
  const map = await openMap()
  const { fetch } = window
  let respond = () => {}
  const wait = new Promise<void>((resolve) => {
    respond = resolve
  })
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (url, options) => {
    if (!String(url).startsWith(states)) return fetch(url, options)
    await wait
    if (fails) throw new TypeError('Failed to fetch')
    return fetch(url, options)
  })
  const widget = await open({ sources: [placeSource, stateSource] }, map)
  const responses = fetchSpy.mock.results.map(({ value }) => value)
  fetchSpy.mockRestore()
  const notice = widget.domNode.querySelector<HTMLElement>('.notice')!
  expect(notice.textContent).toContain('States')
  respond()
  await Promise.allSettled(responses)
  if (!fails) await vi.waitUntil(() => notice.hidden)
  await userEvent.fill(widget.searchControl!.inputNode, 'orego')
  await userEvent.keyboard('{Enter}')
  await vi.waitUntil(() => textsOf(widget, itemSelector).includes('Oregon'))
})

// The settings page

async function openPage(config: SearchConfig): Promise<Setting> {
  const page = await openSetting<Setting>('Search', { map: await openMap(), config, width: 800 })
  expect(page.getConfig()).toEqual(config)
  await vi.waitUntil(() => page.sourceList.getRows().length)
  return page
}

const button = (page: Setting, row: number, action: string) =>
  page.sourceList.getRows()[row]!.querySelector(`[data-action=${action}]`)!

it('saves every source unchanged, in the order of the list', async () => {
  const old = { ...placeSource, url: `${server}/Nowhere/GeocodeServer`, name: 'Old', sourceCountry: 'FI' }
  const page = await openPage({
    sources: [unresponsive, stateSource, old],
    upgradeFromGeocoder: false,
    more: 1,
  })
  await vi.waitUntil(() => page.domNode.textContent!.includes('is invalid or inaccessible'))
  await userEvent.click(button(page, 0, 'down'))
  const saved = page.getConfig() as SearchConfig
  expect(saved).toMatchObject({ allPlaceholder: '', showInfoWindowOnSelect: true, more: 1 })
  expect(saved.upgradeFromGeocoder).toBeUndefined()
  expect(saved.sources).toEqual([stateSource, expect.objectContaining(unresponsive), old])
  expect(page.getConfig()).toEqual(saved)

  // The user can leave a source that doesn't respond.
  await userEvent.click(page.sourceList.getRows()[0]!)
  const name = page.domNode.querySelector<HTMLInputElement>('.source [aria-label=Name]')!
  await vi.waitUntil(() => !name.disabled)
  expect(name.value).toBe('States')
  // A source needs a name before the user can open another one.
  await userEvent.clear(name)
  await userEvent.click(page.sourceList.getRows()[2]!)
  expect(page.sourceList.selectedRow).toBe(page.sourceList.getRows()[0])
  await userEvent.fill(name, 'Areas')
  await userEvent.click(page.sourceList.getRows()[2]!)
  expect(page.sourceList.selectedRow).toBe(page.sourceList.getRows()[2])
  expect((page.getConfig() as SearchConfig).sources!.map((source) => source.name)).toEqual([
    'Areas',
    'Nowhere',
    'Old',
  ])
})

test('the widget gets a default width on the map if its position doesn’t specify one', async () => {
  const widget = await open({})
  widget.isOnScreen = true
  const widthAt = (position: Position) => {
    widget.setPosition({ top: 10, ...position }, document.body)
    return widget.domNode.style.width
  }
  expect([{ left: 60 }, { right: 60, width: 200 }, { left: 60, right: 60 }].map(widthAt)).toEqual([
    '320px',
    '200px',
    'auto',
  ])
})
