/*
 * Browser tests that show legends for web maps loaded from a local set of services, and check
 * their order, texts, images and messages. Most tests go through `open`, which creates the map,
 * waits for its layers and then starts a legend on it. Before each test, `window.fetch` is wrapped
 * so that requests for legends are recorded in `requests` and can be held back or made to fail
 * through `delayed`. The legend rebuilds on a timer and fills parts when responses arrive, so
 * expectations after a change usually poll.
 */
import { locale } from 'toolkit/i18n'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import type OrluneDynamicMapServiceLayer from '../layers/OrluneDynamicMapServiceLayer'
import { readServiceLegend } from '../layers/serviceLegend'
import type CorvaneMap from '../map'
import orluneUtils, { type WebMapJSON } from '../orlune/utils'
import waitForAllLayers from '../orlune/waitForAllLayers.fixture'
import Legend, { type LegendOptions } from './Legend'

const services = inject('services')
const server = `${services}/server/rest/services`
orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`
config.defaults.geoRSSService = `${services}/portal/sharing/rest/rss`

let map: CorvaneMap
let legend: Legend
let requests: string[]
/** Delays the legend of the service with this name in its URL until `wait` resolves. */
let delayed: { name: string; wait: () => Promise<void> } | null

beforeEach(() => {
  requests = []
  delayed = null
  // The real function has to be read before the spy replaces it. Calling `window.fetch` inside the
  // mock would call the mock again.
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    // `fetch` accepts a string, a URL or a Request, and only the last has to be unpacked before
    // `String` gives its address.
    const url = String(request[0] instanceof Request ? request[0].url : request[0])
    if (/\/legend/.test(url)) {
      // Keeps the service's path: ".../rest/services/Planning/LandAndBuildings/MapServer/legend"
      // is recorded as "Planning/LandAndBuildings". It is recorded before any delay, so held-back
      // requests count too.
      requests.push(/services\/(.*?)\/(Map|Image)Server/.exec(url)![1]!)
      if (delayed && url.includes(delayed.name)) await delayed.wait()
    }
    return fetch(...request)
  })
})
afterEach(() => {
  // The variables keep their values between tests. After a test that doesn't call `open`, this
  // runs again on objects that were already destroyed, so `destroy` has to bear a second call.
  legend?.destroy()
  map?.destroy()
  map?.container.remove()
  locale.current = 'en'
  vi.restoreAllMocks()
})

/**
 * The container gets a fixed size because the map's extent depends on it. Waiting for the layers
 * comes before the legend, so that its first build already finds them loaded.
 */
async function open(webMap: WebMapJSON | string, options: LegendOptions = {}) {
  const [container, legendNode] = [document.createElement('div'), document.createElement('div')]
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container, legendNode)
  const response = await orluneUtils.createMap(webMap, container)
  map = response.map
  await waitForAllLayers(response)
  legend = new Legend({ map, ...options }, legendNode)
  legend.startup()
}

const getTexts = (selector: string) =>
  [...legend.domNode.querySelectorAll<HTMLElement>(selector)]
    .filter((element) => element.checkVisibility())
    .map(({ textContent }) => textContent)
const titles = () => getTexts('.corvaneLegendServiceLabel')
const names = () => getTexts('.corvaneLegendLayerLabel')
const message = () => getTexts('.corvaneLegendMsg')[0]

it("lists the topmost layer first, with its groups and what is visible at the map's scale", async () => {
  await open('planning')
  await expect.poll(titles).toEqual(['Traffic in 2025', 'Land and Buildings'])
  expect(message()).toBeUndefined()
  expect(names()).not.toContain('Houses')
  expect(names()).not.toContain('Buildings')

  const land = map.getLayer('land') as OrluneDynamicMapServiceLayer
  // The end of the zoom makes the legend rebuild, and sublayers that the former scale ruled out
  // appear.
  await map.setScale(9000)
  await expect.poll(names).toContain('Houses')
  // Sublayers have the ID "<legend>_<layer>_<sublayer>". Sublayer 1 must be inside the group
  // element of its parent, sublayer 0.
  const houses = document.getElementById(`${legend.id}_land_1`)!
  expect(houses.parentElement!.id).toBe(`${legend.id}_land_0_group`)
  land.setVisibleLayers([4])
  await expect.poll(names).not.toContain('Houses')
  // Index 2 puts the layer above the traffic layer. The legend prepends the layers from the bottom
  // up, so the topmost one ends up first.
  map.reorderLayer(land, 2)
  await expect.poll(() => titles()[0]).toBe('Land and Buildings')
  land.hide()
  await expect.poll(titles).toEqual(['Traffic in 2025'])

  // Each service was queried only once, though the legend was built several times.
  expect(requests.sort()).toEqual(['Planning/LandAndBuildings', 'Transportation/Traffic'])
})

it('adds late responses only to the legend that was built last', async () => {
  let respond = () => {}
  // The executor runs synchronously, so `respond` is already the real resolver when the next
  // statement is reached.
  const promise = new Promise<void>((resolve) => {
    respond = resolve
  })
  delayed = { name: 'Traffic', wait: () => promise }
  await open('planning')
  // This element belongs to the first build. Holding on to it lets the test check later that the
  // outdated part stays unfilled.
  const previous = document.getElementById(`${legend.id}_traffic`)!
  // The names of the layers appear while their legends are loading.
  await expect.poll(() => previous.querySelector('[role="status"]')).toBeTruthy()
  expect(titles()).toEqual(['Traffic in 2025', 'Land and Buildings'])
  legend.refresh()
  // The rebuild runs from a timer, so the response must not be released until the old element has
  // left the document.
  await expect.poll(() => previous.isConnected).toBe(false)
  respond()
  await expect.poll(() => legend.domNode.textContent).toContain('Collisions')
  expect(previous.textContent).not.toContain('Collisions')
  // Two builds needed the Traffic legend, but the second one shared the request that was still
  // pending.
  expect(requests.filter((name) => name.includes('Traffic'))).toHaveLength(1)
})

it('shows the other legends if a service fails, and says if there are none', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Atlas comes last in the web map, which makes it the topmost layer, so the expected titles are
  // in the opposite order.
  const layers = ['World', 'Atlas'].map((name) => ({
    id: name.toLowerCase(),
    title: name,
    url: `${server}/${name}/MapServer`,
    layerType: 'OrluneMapServiceLayer',
  }))
  // The rejection happens inside the mock before the real `fetch` is called, so World fails as it
  // would without a network while Atlas loads normally.
  delayed = { name: 'World', wait: () => Promise.reject(new TypeError('Failed to fetch')) }
  await open({ operationalLayers: layers })
  await expect.poll(() => document.querySelector('[role="alert"]')).toBeTruthy()
  await expect.poll(titles).toEqual(['Atlas', 'World'])
  expect(error).toHaveBeenCalled()
  // Must be cleared before the button is pressed, because the second attempt would otherwise be
  // rejected as well.
  delayed = null
  document.querySelector<HTMLElement>('[role="alert"] button')!.click()
  await expect.poll(names).toContain('Cities')
  // Hiding the layers triggers rebuilds by itself. Once no part is left to show, the status
  // message takes their place.
  for (const layer of map.layers) layer.hide()
  await expect.poll(message).toBe('No legend')
})

it('draws the symbols itself if a service has no legend', async () => {
  // The implementation from `beforeEach` is kept for the other requests, so that layers and images
  // still load.
  const originalFetch = vi.mocked(window.fetch).getMockImplementation()!
  vi.mocked(window.fetch).mockImplementation(async (...request) =>
    String(request[0]).includes('/legend')
      ? Response.json({ error: { code: 400, message: 'Invalid URL', details: [] } })
      : originalFetch(...request),
  )
  const url = `${server}/Planning/LandAndBuildings/MapServer`
  const land = { id: 'land', title: 'Land', url, layerType: 'OrluneMapServiceLayer' }
  await open({ operationalLayers: [land] })
  await expect.poll(names).toContain('Streets')
  expect(getTexts('.corvaneLegendLabel')).toContain('Arterial')
  const getImages = () => [...legend.domNode.querySelectorAll('img')]
  // `every` is true for an empty list, so the next check means something only after this one. An
  // image's `naturalWidth` stays 0 until it has loaded, hence the polling there.
  expect(getImages().length).toBeGreaterThan(3)
  await expect.poll(() => getImages().every(({ naturalWidth }) => naturalWidth > 0)).toBe(true)
  expect(document.querySelector('[role="alert"]')).toBeNull()
})

it('lists a WMS layer last, and adds the geometry type to the titles of KML and GeoRSS layers', async () => {
  await open('every-kind')
  // Other layers are prepended but WMS layers are appended, which puts this one at the end
  // wherever it is in the map.
  await expect.poll(() => titles().at(-1)).toBe('States')
  await expect.poll(titles).toContain('National Parks - Points')
  expect(document.getElementById(`${legend.id}_states`)!.querySelector('img')).toBeTruthy()
  map.getLayer('parks')!.hide()
  await expect.poll(titles).not.toContain('National Parks - Points')
  // Passing layers replaces the automatic list, so the other layers disappear. Of the parts of
  // "events", only the one with points isn't hidden.
  legend.refresh([{ layer: map.getLayer('events')!, hideLayers: ['events_1', 'events_2'] }])
  await expect.poll(titles).toEqual(['Events - Points'])
  const title = 'Only these'
  legend.refresh([{ layer: map.getLayer('atlas')!, title, hideLayers: [0] }])
  await expect.poll(titles).toEqual([title])
  expect(names()).toEqual(['Countries'])
})

it('shows a label beside the pointer while it is over the symbols', async () => {
  await open('planning')
  await expect.poll(titles).toHaveLength(2)
  // The labels are keyed by sublayer ID. The angle brackets show that the text is inserted as text
  // and not parsed as markup.
  legend.refresh([{ layer: map.getLayer('traffic')!, hoverLabels: { 0: 'Since <January>' } }])
  await expect.poll(titles).toHaveLength(1)
  const table = await vi.waitUntil(() => document.querySelector(`#${legend.id}_traffic_0 table`))
  const label = () => document.getElementById(`${legend.id}_hoverLabel`)?.textContent
  table.dispatchEvent(new MouseEvent('mousemove', { clientX: 10, clientY: 10 }))
  await expect.poll(label).toBe('Since <January>')
  table.dispatchEvent(new MouseEvent('mouseleave'))
  // No polling here: the label must be gone as soon as the event has been dispatched.
  expect(label()).toBeUndefined()
})

it("gets legends from a separate service if the layer's server has none", async () => {
  const fetchSpy = vi.mocked(window.fetch).mockImplementation(async () => Response.json({ layers: [] }))
  // The configuration is shared by the tests in this file, so it is reset in `finally`, even if
  // reading the legend fails.
  config.defaults.legendService = `${services}/legends`
  const url = `${services}/arc/REST/services/Old/MapServer`
  const layer = { url, version: 10 } as unknown as OrluneDynamicMapServiceLayer
  await readServiceLegend(layer).finally(() => {
    config.defaults.legendService = ''
  })
  const requestUrl = new URL(String(fetchSpy.mock.calls[0]![0]))
  expect(requestUrl.pathname).toBe('/legends')
  // The "/REST" segment is dropped whatever its case: "/arc/REST/services/Old/MapServer" is sent
  // as "/arc/services/Old/MapServer".
  expect(requestUrl.searchParams.get('soapUrl')).toBe(`${services}/arc/services/Old/MapServer`)
})

it('aligns its content according to the language and `arrangement`', async () => {
  const getTextAlign = () =>
    getComputedStyle(legend.domNode.querySelector('.corvaneLegendServiceTitle')!).textAlign
  // Right-to-left languages mirror the arrangement, so ALIGN_LEFT gives "right" for "he-il". In
  // "en-ar" only the region is "ar", so it counts as left-to-right, and an unknown arrangement
  // such as 7 is treated as ALIGN_LEFT.
  for (const [name, arrangement, expected] of [
    ['en', Legend.ALIGN_LEFT, 'left'],
    ['en', Legend.ALIGN_RIGHT, 'right'],
    ['en-ar', 7, 'left'],
    ['he-il', Legend.ALIGN_LEFT, 'right'],
    ['ar', Legend.ALIGN_RIGHT, 'left'],
  ] as const) {
    legend?.destroy()
    map?.destroy()
    // The legend reads the locale in its constructor, so it has to be set before `open`.
    locale.current = name
    await open('planning', { arrangement })
    expect(getTextAlign(), `${name} ${arrangement}`).toBe(expected)
  }
})

it('reports a missing map or container', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  await open({ operationalLayers: [] })
  // The constructor reports the problem, and `startup` then returns without building. A missing
  // map is checked first, so each of these legends logs one message.
  new Legend({}, document.createElement('div')).startup()
  new Legend({ map }).startup()
  expect(error.mock.calls.flat()).toEqual([
    "corvane.controls.Legend: unable to find the 'map' property in parameters",
    'corvane.controls.Legend: must specify a container for the legend',
  ])
})
