import type CorvaneMap from 'corvane/map'
import trackRequests from 'toolkit/trackRequests.fixture'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import onlinePortal from '../onlinePortal'
import openWebMap from '../openWebMap.fixture'
import Portal from '../Portal'
import portalUtils from '../portalUtils'
import ServiceBrowserRule from '../ServiceBrowserRule'
import freshPage from '../testPage'
import FeaturelayerSourcePopup from './_FeaturelayerSourcePopup'
import type { LayerSourcePopupOptions, SourcePopupItem } from './_LayerSourcePopup'
import QueryableLayerSourcePopup from './_QueryableLayerSourcePopup'
import FeaturelayerChooserFromPortal from './FeaturelayerChooserFromPortal'
import GpSource from './GpSource'

const portalUrl = `${inject('services')}/portal`
const services = `${inject('services')}/server/rest/services`
let map: CorvaneMap | undefined

onlinePortal.url = portalUrl.replace(/^https?:/, '').replace('localhost', '127.0.0.1')

beforeEach(() => page.viewport(1280, 800))
afterEach(() => {
  map?.destroy()
  map = undefined
  vi.restoreAllMocks()
})

const click = (role: 'button' | 'radio' | 'tab' | 'treeitem', name: string | RegExp) =>
  userEvent.click(page.getByRole(role, { name, exact: true }))
/** Clicks a button even if it looks disabled. */
const forceClick = (name: string) =>
  (page.getByRole('button', { name, exact: true }).element() as HTMLElement).click()
const tip = () => document.querySelector('.operation-tip')!.textContent

async function open(
  Popup: typeof FeaturelayerSourcePopup | typeof QueryableLayerSourcePopup,
  { controlArgs, ...options }: LayerSourcePopupOptions = {},
) {
  map = await openWebMap('planning')
  const layout = document.getElementById('kesto-layout-manager')!
  layout.style.width = `${innerWidth}px`
  const createMapResponse = map.webMapResponse as never
  const popup = new Popup({ title: 'Layer', controlArgs: { portalUrl, createMapResponse }, ...options })
  const selectedItems: SourcePopupItem[] = []
  popup.on('ok', (item: SourcePopupItem) => selectedItems.push(item))
  const onCancel = vi.fn()
  popup.on('cancel', onCancel)
  return { popup, selectedItems, onCancel }
}

test.each([1280, 390])(
  "selecting a layer of the map returns its service's description, on a page %i pixels wide",
  async (width) => {
    await page.viewport(width, 800)
    const { popup, selectedItems, onCancel } = await open(FeaturelayerSourcePopup)
    expect(tip()).toBe('Select a layer from the map')
    forceClick('OK')
    await click('treeitem', 'Traffic in 2025')
    await click('treeitem', 'Collisions')
    expect(selectedItems).toEqual([])
    // Tab moves from the tree to the button.
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.poll(() => selectedItems).toHaveLength(1)
    const url = `${services}/Transportation/Traffic/MapServer/0`
    const definition = {
      name: 'Collisions',
      url,
      type: 'Feature Layer',
      geometryType: 'corvaneGeometryPoint',
    }
    expect(selectedItems[0]).toMatchObject({ name: 'Collisions', url, definition })
    expect(selectedItems[0]!.definition['fields']).toBeInstanceOf(Array)
    expect(selectedItems[0]!.layerInfo!.title).toBe('Collisions')
    expect(popup.getSelectedRadioType()).toBe('map')
    expect(popup.destroyed).toBe(false)
    await click('button', 'Cancel')
    expect(onCancel).toHaveBeenCalledOnce()
    popup.close()
  },
)

test("if a layer's description fails to load, the dialog shows an error, and the user can try again", async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { popup, selectedItems } = await open(QueryableLayerSourcePopup)
  await click('treeitem', 'Traffic in 2025')
  await click('treeitem', 'Collisions')
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await click('button', 'OK')
  await expect.element(page.getByText("This layer's information can't be loaded.")).toBeVisible()
  expect([selectedItems, error.mock.calls.length]).toEqual([[], 1])
  await click('button', 'Try again')
  await expect.poll(() => selectedItems).toHaveLength(1)
  expect(fetchSpy).toHaveBeenCalledTimes(2)

  // A response that arrives after the dialog has closed is ignored.
  forceClick('OK')
  popup.close()
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(selectedItems).toHaveLength(1)
})

test('a layer of a portal item and one at a URL can be selected with only the keyboard', async () => {
  const { popup, selectedItems } = await open(QueryableLayerSourcePopup)
  const radio = page.getByRole('radio', { name: 'Map' }).element() as HTMLElement
  radio.focus()
  await userEvent.keyboard('{ArrowRight}{Tab}{End}')
  await expect.element(page.getByRole('button', { name: /^Atlas/ })).toBeVisible()
  // Tab past the portal. Items with more views come first, so search for the item.
  await userEvent.keyboard('{Tab}{Tab}atlas{Enter}')
  await expect.poll(() => page.getByRole('button', { name: /^(Atlas|World)/ }).elements()).toHaveLength(1)
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await vi.waitUntil(() => document.querySelector('.item [aria-pressed="true"]'))
  ;(page.getByRole('button', { name: 'Next', exact: true }).element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  expect(tip()).toBe('Select an item -> Select a layer')
  await vi.waitUntil(() => document.activeElement!.role === 'treeitem')
  await userEvent.keyboard('{End}{Enter}{Tab}{Tab}{Enter}')
  await expect.poll(() => selectedItems).toHaveLength(1)
  expect(selectedItems[0]).toMatchObject({ name: 'Countries', url: `${services}/Atlas/MapServer/2` })
  expect(selectedItems[0]!.definition).toMatchObject({
    name: 'Countries',
    url: selectedItems[0]!.url,
    type: 'Feature Layer',
  })
  expect(popup.getSelectedRadioType()).toBe('portal')

  const fetchSpy = vi.spyOn(window, 'fetch')
  await click('radio', 'Service URL')
  expect(tip()).toBe('Enter a service URL')
  await userEvent.keyboard(`{Tab}${services}/World/MapServer/0{Enter}`)
  const ok = page.getByRole('button', { name: 'OK' })
  await expect.element(ok).not.toHaveClass('kesto-state-disabled')
  const requestCount = fetchSpy.mock.calls.length
  await userEvent.click(ok)
  expect(selectedItems[1]).toMatchObject({ name: 'Cities', definition: { type: 'Feature Layer' } })
  expect([popup.getSelectedRadioType(), fetchSpy.mock.calls.length]).toEqual(['url', requestCount])
  await click('radio', 'Portal')
  expect(tip()).toBe('Select an item -> Select a layer')
  popup.close()
})

test("if an item's service can't be read, the user sees an error and can go back", async () => {
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  const portal = portalUtils.getPortal(portalUrl)!
  const result = await portal.queryItems({ q: 'title:"Light" type:"Map Service"', num: 1 })
  result.results[0]!['url'] = `${inject('services')}/switch/status:503/server/rest/services/World/MapServer`
  vi.spyOn(Portal.prototype, 'queryItems').mockResolvedValue({ ...result, nextStart: -1 })
  const chooser = new FeaturelayerChooserFromPortal({ portalUrl }).placeAt(freshPage())
  const events: string[] = []
  for (const type of ['next', 'back', 'ok'] as const) chooser.on(type, () => events.push(type))
  forceClick('Next')
  expect(events).toEqual([])
  await click('tab', 'Public')
  await userEvent.click(page.getByRole('button', { name: /^Light/ }))
  await click('button', 'Next')
  await expect.element(page.getByText("This item's layers can't be loaded.")).toBeVisible()
  forceClick('OK')
  await click('button', 'Back')
  expect(events).toEqual(['next', 'back'])
  await expect.element(page.getByRole('button', { name: /^Light/ })).toHaveFocus()

  // If the user goes back while the service is loading, the response is ignored.
  result.results[0]!['url'] = `${inject('services')}/switch/late:300/server/rest/services/World/MapServer`
  const awaitResponses = trackRequests()
  await click('button', 'Next')
  await click('button', 'Back')
  await awaitResponses()
  expect(chooser.getSelectedItems()).toEqual([])
  expect(page.getByRole('alert').elements()).toEqual([])
})

test('a task can be selected from a portal item, and the URL field gets the focus when it appears', async () => {
  const url = `${services}/Elevation/GPServer`
  Object.assign(new ServiceBrowserRule()._restInfoCache, {
    [url]: { tasks: ['Viewshed'] },
    [`${url}/Viewshed`]: { name: 'Viewshed', displayName: 'What is seen from here' },
  })
  const item = { id: 'elevation', title: 'Elevation', type: 'Geoprocessing Service', url, thumbnailUrl: '' }
  vi.spyOn(Portal.prototype, 'queryItems').mockResolvedValue({
    total: 1,
    start: 1,
    num: 1,
    nextStart: -1,
    results: [{ ...item, getItemData: vi.fn() }],
  })
  const source = new GpSource({ portalUrl }).placeAt(freshPage())
  source.startup()
  const onOk = vi.fn()
  source.on('ok', onOk)
  await click('tab', 'Public')
  await userEvent.click(page.getByRole('button', { name: /Elevation/ }))
  await click('button', 'Next')
  expect(tip()).toBe('Select an item -> Select a task')
  await expect.element(page.getByRole('treeitem')).toHaveAttribute('aria-selected', 'true')
  await click('button', 'OK')
  expect(onOk).toHaveBeenCalledWith([{ name: 'What is seen from here', url: `${url}/Viewshed` }])
  await click('radio', 'Service URL')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})
