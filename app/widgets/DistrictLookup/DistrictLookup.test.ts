import config from 'corvane/config'
import Point from 'corvane/geometry/Point'
import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type DistrictLookupConfig from './DistrictLookupConfig'
import example from './example.fixture'
import type Widget from './Widget'

const services = inject('services')
config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`

// Locations in two different districts, and on farmland outside the town.
const places = { downtown: [-96.7026, 40.8136], haymarket: [-96.7146, 40.8136], field: [-96.9, 40.8] }

async function open(changes: Partial<DistrictLookupConfig> = {}, map?: CorvaneMap): Promise<Widget> {
  const targetMap = map ?? (await openWebMap('districts'))
  const widget = await openWidget<Widget>('DistrictLookup', {
    map: targetMap,
    config: { ...structuredClone(example), ...changes },
  })
  if (widget.finder) await vi.waitUntil(() => widget.finder!.searchBox)
  return widget
}

function click(map: CorvaneMap, [x, y]: number[]): void {
  const mapPoint = new Point([x!, y!], { wkid: 4326 })
  map.emit('click', { mapPoint, screenPoint: map.toScreen(mapPoint), pointerType: 'touch' } as never)
}

const expectMember = (name: string) => expect.element(page.getByText(name).first())
const tab = (name: string) => page.getByRole('tab', { name })
/** Checks the text of a message box, and closes it. */
async function expectMessage(text: string): Promise<void> {
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(text)
  await userEvent.click(page.getByRole('button', { name: 'OK', exact: true }))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

test('a tap shows the council member of its district with a photo, and the route to the meeting place', async () => {
  const widget = await open()
  const { map } = widget
  click(map, places.haymarket)
  await expectMember('Omar Becker').toBeVisible()
  const image = page.getByRole('img', { name: 'Omar Becker.jpg' })
  await expect.poll(() => (image.query() as HTMLImageElement | null)?.naturalWidth).toBeGreaterThan(0)
  // The pop-up with the address of the tapped location doesn't cover the meeting place.
  await expect.poll(() => map.infoWindow.isShowing).toBe(true)
  const { left, top } = map.root.getBoundingClientRect()
  const screenPoint = map.toScreen(widget.result!.pollingPlace!.geometry as Point)
  expect(document.elementFromPoint(left + screenPoint.x, top + screenPoint.y)!.closest('.corvanePopup')).toBe(
    null,
  )
  expect(widget.routePane!._directionsWidget).toBe(null)
  await userEvent.click(tab('Directions'))
  await expect.element(page.getByText(/Finish at Haymarket Depot/)).toBeVisible()
  // Another location has another district. Its route is only calculated when the user opens the tab.
  click(map, places.downtown)
  await expectMember('Clara Reyes').toBeVisible()
  expect(tab('Information').element().ariaSelected).toBe('true')
  expect(widget.routePane!._directionsWidget!.stopGraphics).toEqual([])
  await userEvent.click(tab('Directions'))
  await expect.element(page.getByText(/Finish at Old City Hall/)).toBeVisible()
})

test('searching for an address shows its district, which disappears when the user types another address', async () => {
  const widget = await open()
  const { inputNode } = widget.finder!.searchBox!.search
  await userEvent.fill(inputNode, '1302 S Street, Lincoln')
  await userEvent.keyboard('{Enter}')
  await expectMember('Omar Becker').toBeVisible()
  await expect.element(page.getByRole('status').filter({ hasText: 'Haymarket' })).toBeInTheDocument()
  await userEvent.fill(inputNode, '22')
  await expect.poll(() => page.getByText('Omar Becker').first().query()?.checkVisibility()).toBe(false)
  // The text is still there after the widget was closed.
  widget.onClose()
  widget.onOpen()
  expect(inputNode.value).toBe('22')
})

test('the pop-up with the address doesn’t cover the meeting place', async () => {
  const { map } = await open()
  // South and north of the district's meeting place.
  for (const place of [
    [-96.7012, 40.813],
    [-96.7012, 40.8165],
  ]) {
    click(map, place)
    await expectMember('Clara Reyes').toBeVisible()
    await expect.poll(() => map.infoWindow.isShowing).toBe(true)
    const isCovered = () => {
      const { x, y } = map.toScreen(new Point([-96.70094, 40.81499], { wkid: 4326 }))
      const { left, top } = map.root.getBoundingClientRect()
      return map.infoWindow.domNode.contains(document.elementFromPoint(left + x, top + y))
    }
    await new Promise((resolve) => setTimeout(resolve, 800))
    expect(isCovered()).toBe(false)
  }
})

test('only the last location counts, even if responses for an earlier one arrive late', async () => {
  const slowConfig = structuredClone(example)
  // The layer's description and both queries for the first location are delayed.
  slowConfig.precinctLayerInfo!.url = `${services}/switch/late:1202,0/server/rest/services/Districts/MapServer/0`
  const { map } = await open(slowConfig)
  const fetchSpy = vi.spyOn(window, 'fetch')
  const waitForResponses = trackRequests()
  click(map, places.haymarket)
  await vi.waitUntil(() => fetchSpy.mock.calls.some(([url]) => /RelatedRecords/.test(`${url}`)))
  click(map, places.downtown)
  await expectMember('Clara Reyes').toBeVisible()
  await waitForResponses()
  await expectMember('Clara Reyes').toBeVisible()
})

test.each([
  // The old service has other data under the same IDs.
  ['has moved to another service', 'Neighbourhood/MapServer/1'],
  ['was stored without parameters', 'Districts/MapServer/3'],
])(
  'meeting places are queried with the URL parameters of the districts, even if their layer %s',
  async (_, stored) => {
    const { precinctLayerInfo, pollingPlaceLayerInfo } = structuredClone(example)
    precinctLayerInfo!.url += '?key=7'
    pollingPlaceLayerInfo!.url = `${services}/server/rest/services/${stored}`
    const fetchSpy = vi.spyOn(window, 'fetch')
    const widget = await open({ precinctLayerInfo, pollingPlaceLayerInfo })
    click(widget.map, places.downtown)
    await expect.poll(() => widget.result?.pollingPlace?.attributes.PLACE).toBe('Old City Hall')
    const urls = fetchSpy.mock.calls.map(([url]) => `${url}`)
    const placeUrls = urls.filter((url) => url.includes('Districts/MapServer/3'))
    expect(placeUrls.filter((url) => !url.includes('key=7'))).toEqual([])
  },
)

test('a message says why there is nothing to show', async () => {
  const { map } = await open()
  click(map, places.field)
  await expectMessage('No polygon found for this address or location')
  const filtered = structuredClone(example)
  filtered.pollingPlaceLayerInfo!.definitionExpression = 'DISTRICT_NO > 2'
  const planningMap = await openWebMap('planning')
  const { precinctLayerInfo, pollingPlaceLayerInfo } = filtered
  precinctLayerInfo!.popupInfo = { title: '{NAME}' }
  const { tabContainer } = await open({ precinctLayerInfo, pollingPlaceLayerInfo }, planningMap)
  click(planningMap, places.haymarket)
  await expectMessage('Could not find the point associated with the polygon')
  // Routing is turned off on that map.
  expect(tabContainer).toBe(null)
  const unrelatedMap = await openWebMap('planning')
  await open({}, unrelatedMap)
  click(unrelatedMap, places.haymarket)
  await expectMessage('Polygon layer is not configured properly')
  const mapWithoutPopups = await openWebMap('districts')
  for (const { layers = [] } of mapWithoutPopups.itemInfo!.itemData.operationalLayers!)
    for (const layer of layers) delete layer.popupInfo
  await open({}, mapWithoutPopups)
  click(mapWithoutPopups, places.haymarket)
  await expectMessage('Popups are not configured')
})

test.each([
  ['precinctLayerInfo', 'Polygon layer is not configured properly'],
  ['pollingPlaceLayerInfo', 'Related Point layer is not configured properly'],
])('without %s, shows an error and doesn’t take clicks on the map', async (key, text) => {
  const { map } = await open({ [key]: undefined })
  await expectMessage(text)
  await expect.element(page.getByText(text)).toBeVisible()
  expect(map.showInfoWindowOnClick).toBe(true)
})

test('closing the widget releases the map’s clicks, and the district is kept', async () => {
  const map = await openWebMap('districts')
  const layers = [...map.graphicsLayerIds]
  const widget = await open({}, map)
  expect(map.showInfoWindowOnClick).toBe(false)
  click(map, places.downtown)
  await expectMember('Clara Reyes').toBeVisible()
  await userEvent.click(tab('Directions'))
  await expect.element(page.getByText(/Finish at/)).toBeVisible()
  widget.onClose()
  expect(map.graphicsLayerIds).toEqual(layers)
  expect([map.showInfoWindowOnClick, map.infoWindow.isShowing]).toEqual([true, false])
  widget.onOpen()
  await expectMember('Clara Reyes').toBeVisible()
  await userEvent.click(tab('Directions'))
  await expect.element(page.getByText(/Finish at/)).toBeVisible()
})
