/*
 * These tests run the phone pop-up and the framed info window on a real map in a browser. Each
 * test gets a new map of 400 by 600 pixels, centered at 0, 0, so that this location is at 200, 300
 * on the screen. Expected positions in pixels depend on that size. The first test needs only the
 * position calculation, not the map.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import Graphic from '../graphic'
import InfoTemplate from '../InfoTemplate'
import GraphicsLayer from '../layers/GraphicsLayer'
import OpenStreetMapLayer from '../layers/OpenStreetMapLayer'
import CorvaneMap from '../map'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import InfoWindow from './InfoWindow'
import PopupMobile from './PopupMobile'
import findPopupPosition from './popup/findPopupPosition'

let map: CorvaneMap
beforeEach(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 600px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
})
afterEach(() => {
  map.destroy()
  map.container.remove()
})

// The columns are x, y, left, top and pointer. At x 200 the pop-up starts 130 pixels further left,
// at 70. At x 100 that would be -30, so it starts at 0. At x 10 it moves on to -8, which keeps the
// pointer at 6 instead of -2. Up to half the height, the pop-up is 10 pixels below the point, and
// otherwise above it.
it.each([
  [200, 100, 70, 110, 118],
  [200, 400, 70, 346, 118],
  [200, 300, 70, 310, 118],
  [10, 100, -8, 110, 6],
  [395, 100, 153, 110, 230],
  [100, 100, 0, 110, 88],
  [125, 100, 0, 110, 113],
])('places the small pop-up for a point at %i, %i', (x, y, left, top, pointer) => {
  expect(findPopupPosition(x, y, 400, 600)).toMatchObject({ left, top, pointer })
})

it('on a phone, shows the title first, and the content after another tap', async () => {
  const node = map.root.appendChild(document.createElement('div'))
  const popup = new PopupMobile(null, node)
  map.setInfoWindow(popup)
  const layer = new GraphicsLayer({ infoTemplate: new InfoTemplate('${name}', '<b>${name}</b>') })
  map.addLayer(layer)
  // All three graphics are at the same point, so one tap finds them all. The last one added is on
  // top and comes first. Its name contains tags, to check that the title shows them as text.
  for (const name of ['three', 'two', '<i>one</i>'])
    layer.add(new Graphic(new Point(0, 0), new SimpleMarkerSymbol(), { name }))
  const part = (name: string) => popup.domNode.querySelector<HTMLElement>(`.${name}`)!
  await userEvent.click(map.root.querySelector('.corvane-map-surface')!, { position: { x: 200, y: 300 } })
  await expect.poll(() => popup.isShowing).toBe(true)
  expect(part('title').textContent).toBe('<i>one</i>')
  expect(part('footer').textContent).toBe('1 of 3')
  expect(part('prev').classList.contains('hidden')).toBe(true)
  await userEvent.click(part('next'))
  expect(part('footer').textContent).toBe('2 of 3')

  const view = document.querySelector<HTMLElement>('.corvaneMobilePopupInfoView')!
  await userEvent.click(part('arrow'))
  // The pop-up and the full view take turns: opening the view hides the pop-up, and closing it
  // brings the pop-up back.
  expect([popup.isShowing, view.hidden]).toEqual([false, false])
  expect(view.querySelectorAll('.corvaneMobileInfoViewItem')[1]!.textContent).toBe('two')
  const bar = document.querySelector('.corvaneMobileNavigationBar')!
  // Every tap on this icon works, whether it is on or off.
  await userEvent.click(bar.querySelector('.right1 img')!)
  expect(view.querySelectorAll('.corvaneMobileInfoViewItem')[1]!.textContent).toBe('three')
  await userEvent.click(bar.querySelector('.right img')!)
  expect([popup.isShowing, view.hidden]).toEqual([true, true])

  // When the phone is turned, the pop-up stays at its feature.
  const gap = () => Number.parseFloat(popup.domNode.style.top) - Math.round(map.toScreen(popup.location!).y)
  // The gap is measured from where the map now draws the location, so the check doesn't depend on
  // where resizing moves that point.
  expect(gap()).toBe(10)
  map.container.style.height = '300px'
  map.resize()
  expect(gap()).toBe(10)
  // The full view closes when another location is shown, and when the map gets another pop-up.
  popup._toggleView()
  // The view is scrolled before it closes, so that the next opening can show that it starts at the
  // top again.
  popup.popupInfoView!.contentOffsetY = -50
  popup.show(popup.location)
  expect([popup.isShowing, view.hidden]).toEqual([true, true])
  popup._toggleView()
  expect(popup.popupInfoView!.contentOffsetY).toBe(0)
  map.setInfoWindow(new InfoWindow({}, document.createElement('div')))
  popup.hide()
  expect(view.hidden).toBe(true)
  map.setInfoWindow(popup)
  popup.show(popup.location)

  popup.clearFeatures()
  expect(part('title').textContent).toBe('No Information')
  // Content from a tool can be opened without a feature, too.
  const canOpen = () => !part('arrow').closest('.hidden')
  // The arrow may be hidden itself or through a parent, so `canOpen` looks for the class on both.
  popup.setContent('')
  expect(canOpen()).toBe(false)
  popup.setContent('12 m')
  expect(canOpen()).toBe(true)
  await userEvent.click(part('arrow').parentElement!.querySelector('.close')!)
  popup._toggleView()
  popup.destroy()
  // The view and the bar are looked up in the whole document, because `destroy` has to remove them
  // along with the pop-up.
  expect(document.querySelector('.corvaneMobilePopupInfoView, .corvaneMobileNavigationBar')).toBeNull()
})

it('opens the framed window toward the center of the map', () => {
  const infoWindow = new InfoWindow({ width: 300, height: 200 }, document.createElement('div'))
  map.setInfoWindow(infoWindow)
  const log: unknown[] = []
  infoWindow.on('resize', (event) => log.push(event))
  infoWindow.on('anchor-change', ({ anchor }) => log.push(anchor))
  expect(infoWindow.isShowing).toBe(false)
  infoWindow.show(new ScreenPoint(100, 100))
  expect(infoWindow.anchor).toBe('lowerright')
  // The lower right window is placed by left and top. The other two edges must be empty, or they
  // would also affect its position.
  expect(infoWindow._window.style).toMatchObject({ left: '6px', top: '43px', right: '', bottom: '' })
  expect(infoWindow._pointer.classList.contains('lowerright')).toBe(true)
  infoWindow.show(new ScreenPoint(200, 300))
  // The exact center counts as the right and lower half, so the window opens to the upper left.
  expect(infoWindow.anchor).toBe('upperleft')

  infoWindow.move({ x: 10, y: 0 }, true)
  infoWindow.move({ x: 20, y: 0 }, true)
  // Both moves count from the shown position: 200 + 20 = 220, not 230.
  expect(infoWindow._infowindow.style.left).toBe('220px')

  infoWindow.setFixedAnchor('middle')
  infoWindow.setFixedAnchor('upperleft')
  infoWindow.show(new ScreenPoint(100, 100))
  infoWindow.resize(300, 0)
  infoWindow.resize(320, 210)
  expect(infoWindow._window.style).toMatchObject({ right: '338px', bottom: '260px' })
  // The unknown anchor and the height of 0 are ignored. Anchors that `show` chooses by itself
  // aren't reported, only the one set explicitly.
  expect(log).toEqual(['upperleft', { width: 320, height: 210 }])
  infoWindow.setFixedAnchor()
  expect(infoWindow.anchor).toBe('lowerright')
  infoWindow.setTitle('<img src="x" onerror="alert(1)">A')
  expect(infoWindow._title.innerHTML).toBe('<img src="x">A')
})

it('shows a point on the copy of the world that is in view', () => {
  const infoWindow = new InfoWindow()
  map.setInfoWindow(infoWindow)
  // The world is 800 pixels wide on a map of 2000, so several copies are in view. The one nearest
  // the middle, 1000, is used: -50 becomes 750, and 100 becomes 900.
  Object.defineProperties(map, { width: { value: 2000 }, _getFrameWidth: { value: () => 800 } })
  const left = (x: number) => {
    infoWindow.show(new ScreenPoint(x, 10))
    return infoWindow._infowindow.style.left
  }
  expect([-50, 100].map(left)).toEqual(['750px', '900px'])
})
