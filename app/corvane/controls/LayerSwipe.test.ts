/*
 * Exercises the swipe control in a real browser, with a map of known size, so that positions can
 * be checked to the pixel. The open helper builds the map, a basemap and a layer with one marker,
 * starts the control and waits for it to load or give up. It fills the variables that the tests
 * share, and a listener keeps the layers from the latest swipe event. Tests then compare the clip
 * in the layers' styles, and often the reported boxes, with the expected ones.
 */
import { afterEach, expect, inject, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import Graphic from '../graphic'
import InfoTemplate from '../InfoTemplate'
import GraphicsLayer from '../layers/GraphicsLayer'
import type Layer from '../layers/layer'
import OpenStreetMapLayer from '../layers/OpenStreetMapLayer'
import OrluneTiledMapServiceLayer from '../layers/OrluneTiledMapServiceLayer'
import CorvaneMap from '../map'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Draw from '../toolbars/draw'
import LayerSwipe, { type LayerSwipeOptions, type SwipedLayer } from './LayerSwipe'

let map: CorvaneMap
let basemap: Layer
let markers: GraphicsLayer
let swiped: SwipedLayer[]
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

/** A map of 800 by 400 pixels with a point at its center. */
async function open(options: LayerSwipeOptions = {}): Promise<LayerSwipe> {
  const container = document.createElement('div')
  container.style.cssText = 'position: relative; width: 800px; height: 400px'
  document.body.style.margin = '0'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3 })
  basemap = map.addLayer(new OpenStreetMapLayer({ id: 'ground', tileServers: ['data:image/png;base64,'] }))
  markers = new GraphicsLayer({ infoTemplate: new InfoTemplate('Marker', 'At the center') })
  map.addLayer(markers)
  markers.add(new Graphic(new Point(0, 0), new SimpleMarkerSymbol(), {}))
  // One layer is given by its ID and the other as an object, so both forms are covered.
  const swipe = new LayerSwipe({ map, layers: ['ground', markers], ...options })
  onTestFinished(() => swipe.destroy())
  // Attached before startup, so that the first swipe event is recorded as well.
  swipe.on('swipe', ({ layers }) => (swiped = layers))
  swipe.startup()
  // Startup destroys a control that has no usable layers, and such a control isn't placed on the
  // page.
  if (!swipe.destroyed) swipe.placeAt(map.root, 'after')
  await vi.waitUntil(() => swipe.loaded || swipe.destroyed)
  return swipe
}

const handle = (swipe: LayerSwipe) => swipe.domNode.querySelector<HTMLElement>('[role="slider"]')!
const getReportedBoxes = () => swiped.map(({ left, right, top, bottom }) => [left, right, top, bottom])
/** The box that a layer is clipped to, according to its element's style. Undefined if it isn't clipped. */
const getClipBox = (layer: Layer) => {
  const path = layer
    .getNode()!
    .style.clipPath.match(/[\d.]+/g)
    ?.map(Number)
  // The numbers are the x and y of the corners in turn. The first and the third corner are
  // opposite each other, and give left, right, top and bottom.
  return path && [path[0], path[4], path[1], path[5]]
}

// The box lists left, right, top and bottom. The other properties, apart from it, go to the
// control as options.
it.each([
  { type: 'vertical', left: 250, box: [0, 250, 0, 400] },
  { type: 'vertical', left: 250, invertPlacement: true, box: [250, 800, 0, 400] },
  { type: 'horizontal', top: 120, box: [0, 800, 0, 120] },
  { type: 'horizontal', top: 120, invertPlacement: true, box: [0, 800, 120, 400] },
])('shows layers on one side of a bar: $type $invertPlacement', async ({ box, ...options }) => {
  await open(options)
  await expect.poll(() => [getClipBox(basemap), getClipBox(markers)]).toEqual([box, box])
  const [left, right, top, bottom] = box as [number, number, number, number]
  // The markers are a graphics layer, so a box of 250 to 800 is reported for them as 250 and a
  // width of 550.
  expect(getReportedBoxes()).toEqual([box, [left, right - left, top, bottom - top]])
})

it('shows layers only inside the frame of a lens', async () => {
  const swipe = await open({ type: 'scope', left: 50, top: 60 })
  // The lens now covers 50 to 150 across and 60 to 160 down. Its frame of 9 pixels on each side
  // leaves 59 to 141 and 69 to 151.
  handle(swipe).style.width = '100px'
  // Called directly because the clip is read on the next line, without waiting for a size change
  // to be noticed.
  swipe.swipe()
  expect(getClipBox(markers)).toEqual([59, 141, 69, 151])
  expect(getReportedBoxes()).toEqual([
    [59, 141, 69, 151],
    [59, 82, 69, 82],
  ])
})

it('the bar follows drags and arrow keys, and returns to its initial position if the map shrinks', async () => {
  const swipe = await open()
  // The bar starts at a quarter of the map's width less 2 pixels: 800 / 4 - 2 = 198.
  expect(getClipBox(markers)).toEqual([0, 198, 0, 400])
  // The press is at 198 + 2 = 200 and the release at 602, so the bar moves by 402 to 600. The
  // vertical part of the drag doesn't affect the clip.
  await userEvent.dragAndDrop(handle(swipe), map.container, {
    sourcePosition: { x: 2, y: 30 },
    targetPosition: { x: 602, y: 90 },
    steps: 3,
  })
  expect(getClipBox(markers)).toEqual([0, 600, 0, 400])
  handle(swipe).focus()
  // The left arrow moves the bar by 10 pixels. The up arrow must not change the clip of a vertical
  // bar.
  await userEvent.keyboard('{ArrowLeft}{ArrowUp}')
  expect(getClipBox(markers)).toEqual([0, 590, 0, 400])

  swipe.invertPlacement = true
  expect(getClipBox(markers)).toEqual([590, 800, 0, 400])
  swipe.invertPlacement = false
  swipe.disable()
  expect([getClipBox(markers), getClipBox(basemap), swipe.domNode.checkVisibility()]).toEqual([
    undefined,
    undefined,
    false,
  ])
  // The bar keeps its place while the control is disabled.
  swipe.enable()
  expect(getClipBox(markers)).toEqual([0, 590, 0, 400])

  // At 590 the bar would be outside a map of 400 pixels, so it returns to the start, now 400 / 4 -
  // 2 = 98. The map learns of its new size later, hence the polling.
  map.container.style.width = '400px'
  await expect.poll(() => getClipBox(markers)).toEqual([0, 98, 0, 400])
  // Changing the type also returns the bar to its start, measured along the height of 400 this
  // time.
  swipe.type = 'horizontal'
  expect(getClipBox(markers)).toEqual([0, 400, 0, 98])
  swipe.destroy()
  expect(getClipBox(markers)).toBeUndefined()
})

it('a click through the lens hits what it shows, and a click elsewhere hits nothing that is hidden', async () => {
  const swipe = await open({ type: 'scope' })
  const clicks: boolean[] = []
  // Records for each click whether it hit a graphic.
  map.on('click', ({ graphic }) => clicks.push(!!graphic))
  const clickCenter = () => {
    // Finds whatever lies on top at the map's center, the lens or the map itself. The click
    // position counts from that element's corner, so the page coordinates are converted.
    const target = document.elementFromPoint(400, map.position.y + 200)!
    const { left, top } = target.getBoundingClientRect()
    return userEvent.click(target, { position: { x: 400 - left, y: map.position.y + 200 - top } })
  }
  await clickCenter()
  await expect.poll(() => clicks).toEqual([true])
  expect(map.infoWindow.isShowing).toBe(true)
  map.infoWindow.hide()

  // The end of a drag isn't a click.
  await userEvent.dragAndDrop(handle(swipe), map.container, { targetPosition: { x: 0, y: 0 }, steps: 3 })
  // A second click at the same point within 600 ms would be ignored as part of a double click.
  await new Promise((resolve) => setTimeout(resolve, 600))
  // With the lens dragged to the corner, the marker at the center is clipped away and must not
  // react.
  await clickCenter()
  await expect.poll(() => clicks).toEqual([true, false])
  expect(map.infoWindow.isShowing).toBe(false)
})

it('an area can be drawn through the lens, and a double click adds its last corner', async () => {
  await open({ type: 'scope' })
  const draw = new Draw(map)
  const vertexCounts: number[] = []
  draw.on('draw-end', ({ geometry }) => vertexCounts.push((geometry as Polygon).rings[0]!.length))
  draw.activate('polygon')
  const { left, top } = map.root.getBoundingClientRect()
  for (const [x, y, click] of [
    [360, 160, userEvent.click],
    [440, 160, userEvent.click],
    [440, 240, userEvent.dblClick],
  ] as const) {
    const lens = document.elementFromPoint(left + x, top + y)!
    const box = lens.getBoundingClientRect()
    await click(lens, { position: { x: left + x - box.left, y: top + y - box.top } })
  }
  // Three corners make a ring of four points, because a closed ring repeats its first point at the
  // end. A single entry also shows that the double click ended the drawing once.
  expect(vertexCounts).toEqual([4])
  draw.deactivate()
})

it("reports layers that it can't swipe, and swipes the others", async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const failingLayer = new OrluneTiledMapServiceLayer(`${inject('services')}/nothing/MapServer`)
  await open({ layers: [failingLayer, 'nobody', 'ground'] })
  expect(swiped.map(({ layer }) => layer)).toEqual([basemap])
  // The unknown ID is reported first, during startup. The failed layer follows when its loading
  // has settled.
  expect(error.mock.calls.map(([text]) => text)).toEqual([
    'LayerSwipe::Could not get layer by ID',
    expect.stringMatching(/^LayerSwipe::./),
  ])
  error.mockClear()
  // One control lacks a map and the other lacks layers. Both are destroyed within startup itself,
  // so there is nothing to wait for.
  const invalid = [new LayerSwipe({ layers: [basemap] }), new LayerSwipe({ map })]
  for (const swipe of invalid) swipe.startup()
  expect(invalid.map(({ destroyed }) => destroyed)).toEqual([true, true])
  expect(error.mock.calls.flat()).toEqual(['LayerSwipe::map required', 'LayerSwipe::layer required'])
})
