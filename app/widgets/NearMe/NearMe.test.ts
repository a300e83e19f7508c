import config from 'corvane/config'
import Point from 'corvane/geometry/Point'
import Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import takeClicks from 'corvane/map/takeClicks'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type { LiveAppConfig } from 'kesto/AppConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import createHighlight from './createHighlight'
import example from './example.fixture'
import type NearMeConfig from './NearMeConfig'
import type Widget from './Widget'

const services = inject('services')
config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`

const places = { downtown: [-96.7026, 40.8136], haymarket: [-96.7146, 40.8136], oslo: [10.75, 59.91] }
const [schools, , stops, routes, parks] = example.searchLayers!
const cities = {
  url: `${services}/server/rest/services/World/MapServer/0`,
  title: 'Cities',
  popupInfo: { title: '{NAME}' },
}

async function open(changes: Partial<NearMeConfig> = {}, map?: CorvaneMap): Promise<Widget> {
  const targetMap = map ?? (await openWebMap('neighbourhood'))
  const widget = await openWidget<Widget>('NearMe', {
    map: targetMap,
    config: { ...structuredClone(example), ...changes },
  })
  await vi.waitUntil(() => widget.finder?.searchBox)
  return widget
}

function click(map: CorvaneMap, [x, y]: number[]): void {
  const mapPoint = new Point([x!, y!], { wkid: 4326 })
  map.emit('click', { mapPoint, screenPoint: map.toScreen(mapPoint), pointerType: 'touch' } as never)
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
const listedFeatures = () =>
  [...document.querySelectorAll('.corvaneCTFeatureListItem')].map((item) => {
    const [name, distance] = item.querySelectorAll('span')
    return [name!.textContent, Number.parseFloat(distance!.textContent!)] as const
  })

/** Checks the text of a message box, and closes it. */
async function expectMessage(text: string): Promise<void> {
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(text)
  await userEvent.click(page.getByRole('button', { name: 'OK', exact: true }))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

test('a tap lists nearby features from the nearest to the farthest, with images and routes', async () => {
  const { map } = await open()
  click(map, places.haymarket)
  await userEvent.click(button(/^Doctors \d+/))
  await expect.poll(() => listedFeatures().length).toBeGreaterThan(5)
  const distances = listedFeatures().map(([, distance]) => distance)
  expect(distances).toEqual(distances.toSorted((a, b) => a - b))
  expect(distances.at(-1)).toBeLessThanOrEqual(800)
  const [nearest] = listedFeatures()[0]!
  await userEvent.click(button(nearest!))
  const image = page.getByRole('img', { name: /^Dr\. .*\.jpg/ })
  await expect.poll(() => (image.query() as HTMLImageElement | null)?.naturalWidth).toBeGreaterThan(0)
  const scale = map.getScale()
  await userEvent.click(page.getByRole('tab', { name: 'Direction' }))
  await expect.element(page.getByText(`Finish at ${nearest}`)).toBeVisible()
  await expect.poll(() => map.getScale()).toBeLessThan(scale)
  // Going back step by step shows the layers again, and the whole search area.
  await userEvent.click(button('Back').last())
  await expect.poll(() => map.getScale()).toBe(scale)
  expect(document.activeElement?.textContent).toContain(nearest)
  await userEvent.click(button('Back').first())
  await expect.element(button(/^Parks \d+/)).toBeVisible()
})

test('no pop-up covers what is near an address that the user searched for', async () => {
  const { map } = await open()
  await userEvent.fill(page.getByPlaceholder('Find address or place'), '622 K Street')
  await userEvent.keyboard('{Enter}')
  await expect.element(button(/^Schools \d+/)).toBeVisible()
  expect(map.infoWindow.isShowing).toBe(false)
})

test('if a layer fails, it is named next to the results of the others', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const url = schools!.url.replace(services, `${services}/switch/error:500,0`)
  const failingLayer = {
    ...schools!,
    url,
    baseURL: '',
    title: 'Old <b>schools</b>',
    popupInfo: { title: '{NAME}' },
  }
  const { map } = await open({ searchLayers: [failingLayer, parks!] })
  click(map, places.downtown)
  await expect.element(page.getByRole('alert')).toHaveTextContent(/layer\(s\):\s+• Old <b>schools<\/b>/)
  await expect.element(button(/^Parks \d+/)).toBeVisible()
  vi.restoreAllMocks()
})

test('only the latest location counts, even if responses for an earlier one arrive later', async () => {
  const url = stops!.url.replace(services, `${services}/switch/late:1003,0`)
  const slowLayer = { ...stops!, url, baseURL: '', popupInfo: { title: '{NAME}' } }
  const { map, itemList } = await open({ searchLayers: [slowLayer] })
  const display = vi.spyOn(itemList!, 'displayLayerList')
  const waitForResponses = trackRequests()
  click(map, places.haymarket)
  await vi.waitUntil(() => display.mock.calls.length)
  await new Promise((resolve) => setTimeout(resolve, 200))
  click(map, places.downtown)
  await expect.poll(() => listedFeatures().length).toBeGreaterThan(0)
  const expected = listedFeatures()
  await waitForResponses()
  expect(listedFeatures()).toEqual(expected)
  // With only one layer, there is no list of layers to go back to.
  await expect.element(button('Back')).not.toBeInTheDocument()
})

test.each([
  [803.5, '803.5 m'],
  [5000, '3,000 m'],
  [-50, '0 m'],
])('a default distance of %s m searches within %s if the maximum is 3,000 m', async (distance, expected) => {
  await open({ defaultBufferDistance: distance, maxBufferDistance: 3000 })
  expect(page.getByRole('slider').element().ariaValueText).toBe(expected)
})

test('distances are measured on the ground, even far from the equator', async () => {
  const unit = { ...example.bufferDistanceUnit!, value: 'kilometers', bufferUnit: 'UNIT_KILOMETER' } as const
  const { map } = await open({
    searchLayers: [cities],
    defaultBufferDistance: 50,
    maxBufferDistance: 100,
    bufferDistanceUnit: unit,
  })
  click(map, places.oslo)
  await expect.poll(() => listedFeatures().length).toBeGreaterThan(10)
  // In the map's projection, a buffer of 50 km would only reach 25 km there.
  expect(listedFeatures()[0]).toEqual(['Oslo', expect.closeTo(0, 0)])
  expect(listedFeatures().at(-1)![1]).toBeGreaterThan(40)
})

test.each([
  [{ type: 'simple', symbol: { type: 'corvaneSLS', style: 'corvaneSLSSolid', width: 9 } }, 12],
  [null, 5],
])('a line’s highlight is as wide as its layer draws it: %s', (renderer, width) => {
  const line = new Polyline({
    paths: [
      [
        [0, 0],
        [1, 1],
      ],
      [
        [5, 5],
        [6, 6],
      ],
    ],
  })
  const layer = { renderer: renderer && fromJson(renderer) } as FeatureLayer
  const { geometry, symbol } = createHighlight(new Graphic(line), layer)
  expect((geometry as Polyline).paths).toEqual([line.paths[0]])
  expect(symbol).toMatchObject({ width })
})

test('a new search starts when the slider stops moving, but not at 0', async () => {
  const widget = await open()
  const slider = page.getByRole('slider')
  click(widget.map, places.downtown)
  const count = () =>
    Number(
      button(/^Bus stops/)
        .query()
        ?.textContent?.match(/\d+$/)?.[0],
    )
  await expect.poll(count).toBeGreaterThan(0)
  const before = count()
  await userEvent.fill(slider, '2500')
  await expect.element(page.getByText('Show results within 2,500 m')).toBeVisible()
  await expect.poll(count).toBeGreaterThan(before)
  await userEvent.fill(slider, '0')
  await expectMessage('Please specify a distance greater than 0')
  await expect.element(button(/^Bus stops/)).not.toBeInTheDocument()
})

test('the pop-up with a location’s address closes when another tool takes the map’s clicks', async () => {
  const { map } = await open()
  click(map, places.downtown)
  await vi.waitUntil(() => map.infoWindow.isShowing)
  const other = takeClicks(map, () => ({ remove() {} }))
  expect(map.infoWindow.isShowing).toBe(false)
  other.remove()
})

test('closing releases the map’s clicks and keeps the results, which are removed with the widget', async () => {
  const map = await openWebMap('neighbourhood')
  const layers = [...map.graphicsLayerIds]
  const widget = await open({ searchLayers: [schools!, routes!] }, map)
  click(map, places.downtown)
  await userEvent.click(button(/^Bicycle routes \d+/))
  await userEvent.click(button(/^N Street Bikeway/))
  widget.onClose()
  expect([map.showInfoWindowOnClick, map.infoWindow.isShowing]).toEqual([true, false])
  click(map, places.haymarket)
  widget.onOpen()
  await expect.element(page.getByText('N Street Bikeway').last()).toBeVisible()
  expect(map.showInfoWindowOnClick).toBe(false)
  widget.destroy()
  expect(map.graphicsLayerIds).toEqual(layers)
  expect(map.showInfoWindowOnClick).toBe(true)
})

test.each<[string, Partial<NearMeConfig>, Partial<LiveAppConfig>]>([
  ['Search layers are not configured properly', { searchLayers: [] }, {}],
  ['Geometry service not available.', {}, { portalUrl: ' ' }],
])('shows "%s", and doesn’t take the map’s clicks', async (text, changes, appConfig) => {
  const map = await openWebMap('neighbourhood')
  await openWidget<Widget>('NearMe', { map, appConfig, config: { ...example, ...changes } })
  await expectMessage(text)
  await expect.element(page.getByText(text)).toBeVisible()
  expect(map.showInfoWindowOnClick).toBe(true)
})

test('doesn’t take the map’s clicks if it is closed before the portal responds', async () => {
  const map = await openWebMap('neighbourhood')
  const portalUrl = `${services}/switch/late:300/portal`
  const widget = await openWidget<Widget>('NearMe', { map, appConfig: { portalUrl }, config: { ...example } })
  widget.onClose()
  await vi.waitUntil(() => widget.finder)
  expect(map.showInfoWindowOnClick).toBe(true)
})

test('shows a message if the layers have no pop-ups in the web map', async () => {
  const { map } = await open({ searchLayers: [{ url: cities.url }] })
  click(map, places.downtown)
  await expectMessage('Popups are not configured')
})
