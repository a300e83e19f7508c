import measureMapCover from 'kesto/measureMapCover'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import ScreenPoint from '../geometry/ScreenPoint'
import Graphic from '../graphic'
import InfoTemplate from '../InfoTemplate'
import GraphicsLayer from '../layers/GraphicsLayer'
import OpenStreetMapLayer from '../layers/OpenStreetMapLayer'
import CorvaneMap, { type MapPointerEvent } from '../map'
import takeSnapshot from '../map/takeSnapshot'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import type Popup from './Popup'
import PopupTemplate from './PopupTemplate'

let map: CorvaneMap
let popup: Popup
let layer: GraphicsLayer

beforeEach(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
  popup = map.infoWindow as Popup
  layer = new GraphicsLayer({ infoTemplate: new InfoTemplate('${name}', 'Content of ${name}') })
  map.addLayer(layer)
  for (const name of ['lower', 'upper'])
    layer.add(new Graphic(new Point(0, 0), new SimpleMarkerSymbol(), { name }))
})
afterEach(() => {
  map.destroy()
  map.container.remove()
})

const surface = () => map.root.querySelector<HTMLElement>('.corvane-map-surface')!
const part = (name: string) => popup.domNode.querySelector<HTMLElement>(`.corvanePopup${name}`)!

it('opens for the clicked features, pages through them, and moves with the map', async () => {
  const log: string[] = []
  popup.on('show', ({ target }) => log.push(`show ${target.selectedIndex}`))
  popup.on('selection-change', ({ target }) => log.push(target.getSelectedFeature().attributes.name))
  await userEvent.click(surface(), { position: { x: 200, y: 150 } })
  await expect.poll(() => popup.isShowing).toBe(true)
  expect(part('Title').textContent).toBe('upper')
  expect(part('Position').textContent).toBe('1 of 2')
  await userEvent.click(popup._nextFeatureButton)
  expect(part('Content').textContent).toBe('Content of lower')
  expect(log).toEqual(['upper', 'show 0', 'lower'])
  // A touch between two markers selects the nearer one, even if both are on an area.
  layer.add(new Graphic(map.toMap({ x: 224, y: 150 }), new SimpleMarkerSymbol(), { name: 'right' }))
  const area = layer.add(
    new Graphic(Polygon.fromExtent(map.extent), new SimpleFillSymbol(), { name: 'area' }),
  )
  const screenPoint = new ScreenPoint(211, 150)
  const tap = () =>
    map.onClick({ mapPoint: map.toMap(screenPoint), screenPoint, pointerType: 'touch' } as MapPointerEvent)
  // A tap on an area doesn't select the markers under it.
  tap()
  await expect.poll(() => part('Title').textContent).toBe('area')
  area.getShape()!.moveToBack()
  tap()
  await expect.poll(() => part('Position').textContent).toBe('1 of 4')
  expect(part('Title').textContent).toBe('upper')
  // The area next to the touch hides the right one.
  const [low, high] = [map.toMap({ x: 216, y: 170 }), map.toMap({ x: 240, y: 130 })]
  const adjacentArea = Polygon.fromExtent(new Extent(low.x, low.y, high.x, high.y, map.spatialReference))
  layer.add(new Graphic(adjacentArea, new SimpleFillSymbol(), { name: 'next' }))
  tap()
  await expect.poll(() => part('Position').textContent).toBe('1 of 3')
  layer.remove(layer.graphics.at(-1)!)
  // An area without a pop-up, such as a search radius, hides none of them.
  const searchArea = map.graphics.add(new Graphic(Polygon.fromExtent(map.extent), new SimpleFillSymbol()))
  tap()
  await expect.poll(() => part('Position').textContent).toBe('1 of 4')
  map.graphics.remove(searchArea)
  layer.remove(area)

  const { left } = popup.domNode.getBoundingClientRect()
  await map.centerAt(new Point(10, 0))
  expect(popup.domNode.getBoundingClientRect().left).toBeLessThan(left)
  await userEvent.click(surface(), { position: { x: 380, y: 20 } })
  await expect.poll(() => popup.isShowing).toBe(false)

  map.setInfoWindowOnClick(false)
  await map.centerAt(new Point(0, 0))
  const clicked = new Promise((resolve) => map.once('click', resolve))
  await userEvent.click(surface(), { position: { x: 200, y: 150 } })
  await clicked
  expect(popup.isShowing).toBe(false)
})

it('adds features that arrive late, but none from an earlier request', async () => {
  let resolveFirst!: (found: Graphic[]) => void
  const first = new Promise<Graphic[]>((resolve) => (resolveFirst = resolve))
  popup.setFeatures([first])
  popup.setFeatures([Promise.resolve([layer.graphics[0]!]), Promise.reject(new Error('Expected here.'))])
  resolveFirst([layer.graphics[1]!])
  await expect.poll(() => popup.deferreds).toBeNull()
  expect(popup.features).toEqual([layer.graphics[0]])
  expect(popup.selectedIndex).toBe(0)
})

it("highlights the feature that it shows, and nothing if its content isn't a feature", async () => {
  const isHighlighted = () => {
    const { data } = takeSnapshot(map).getContext('2d')!.getImageData(0, 0, 400, 300)
    // Nothing but the highlight is cyan.
    return data.some((red, i) => i % 4 === 0 && red < 60 && data[i + 1]! > 180 && data[i + 2]! > 200)
  }
  popup.setFeatures([layer.graphics[0]!])
  popup.show(new Point(0, 0))
  await expect.poll(isHighlighted).toBe(true)
  popup.clearFeatures()
  popup.setContent('An address').show(new Point(0, 0))
  await expect.poll(isHighlighted).toBe(false)
})

it('sanitizes the markup of its content', () => {
  popup.setContent('<b>bold</b><img src="x" onerror="alert(1)"><script>alert(2)</script>')
  expect(part('Content').innerHTML).toBe('<b>bold</b><img src="x">')
})

it("doesn't need a scroll bar for a link that is taller than its line", () => {
  const description = '<a href="https://example.org/" style="padding: 7px; background: gold">Plan</a>'
  popup.setFeatures([new Graphic(new Point(0, 0), null, {}, new PopupTemplate({ description }))])
  popup.show(new Point(0, 0))
  const { clientHeight, scrollHeight } = popup.domNode.querySelector('.mainSection')!
  expect(scrollHeight).toBe(clientHeight)
})

it('lets other code use its paging buttons', () => {
  const paged: string[] = []
  const owner = { next: () => paged.push('next'), previous: () => paged.push('previous') }
  popup._setPagerCallbacks(owner, owner.next, owner.previous)
  popup._nextFeatureButton.disabled = false
  popup._nextFeatureButton.click()
  popup._setPagerCallbacks()
  popup._nextFeatureButton.click()
  expect(paged).toEqual(['next'])
})

it('moves beside a panel that opens over its location, and back when the panel closes', async () => {
  Object.assign(map.container.style, { width: '900px', height: '600px' })
  map.resize()
  const point = map.toMap({ x: 150, y: 300 })
  popup.setTitle('A place').setContent('What is there')
  popup.show(point)
  const { extent } = map
  const panel = { left: 10, top: 100, right: 300, bottom: 500 }
  const mapBox = { left: 0, top: 0, right: 900, bottom: 600 }
  const openPanels = (panels: (typeof panel)[]) => {
    map.measureCover = (box) => measureMapCover(mapBox, panels, box)
    map.coverChanged()
  }
  const { left: mapLeft } = map.root.getBoundingClientRect()
  const popupLeft = () => part('Box').getBoundingClientRect().left - mapLeft
  expect(popupLeft()).toBeLessThan(panel.right)
  openPanels([panel])
  await expect.poll(() => map.toScreen(point).x).toBeGreaterThan(panel.right)
  await expect.poll(popupLeft).toBeGreaterThan(panel.right)
  openPanels([])
  await expect.poll(() => map.isMoving).toBe(false)
  expect(map.extent).toEqual(extent)
  // If the user has moved the map in the meantime, it stays.
  await map.panBy(1, 0)
  openPanels([panel])
  expect(map.isMoving).toBe(false)
})

it('stays on the map when a long title or more actions are added late', async () => {
  popup.setContent('A lot of text. '.repeat(99))
  popup.show(new Point(0, -20), 'upper')
  const isInside = () => part('Box').getBoundingClientRect().top >= map.root.getBoundingClientRect().top
  await expect.poll(isInside).toBe(true)
  const action = document.createElement('div')
  action.style.blockSize = '40px'
  popup.domNode.querySelector('.actionList')!.append(action)
  await expect.poll(isInside).toBe(true)
  expect(part('Content').offsetHeight).toBeGreaterThan(0)
  // There isn't enough room for the pop-up above or below the center.
  popup.show(new Point(0, 0), 'upper')
  await expect.poll(isInside).toBe(true)
  popup.setContent('').show(new Point(0, 0), 'upper')
  popup.setContent('An image that loads late. '.repeat(99))
  await expect.poll(isInside).toBe(true)
  const gap = () => popup.domNode.getBoundingClientRect().top - part('Box').getBoundingClientRect().bottom
  // There is no room above, as if a panel had opened there. But there is below, so the pop-up doesn't cover its point.
  popup.show(map.toMap({ x: 100, y: 10 }), 'upper')
  expect(gap()).toBe(12)
  // A pop-up that is short enough to fit above its point doesn't cover it either.
  popup.setTitle('Short').setContent('')
  popup.show(new Point(0, 0), 'upper')
  expect(gap()).toBe(12)
})

it('moves with the map during a drag, even if its content grows in the meantime', async () => {
  popup.setContent('A park').show(new Point(0, 0))
  vi.spyOn(surface(), 'setPointerCapture').mockImplementation(() => {})
  const { left, top } = surface().getBoundingClientRect()
  for (const [type, x] of [
    ['pointerdown', 100],
    ['pointermove', 120],
    ['pointermove', 180],
  ] as const) {
    const event = { clientX: left + x, clientY: top + 20, pointerId: 1, buttons: 1, bubbles: true }
    surface().dispatchEvent(new PointerEvent(type, event))
  }
  const popupLeft = () => popup.domNode.getBoundingClientRect().left - left
  await expect.poll(popupLeft).toBe(280)
  part('Content').append(' and its image'.repeat(20))
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  expect(popupLeft()).toBe(280)
})
