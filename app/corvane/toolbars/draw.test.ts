import { after } from 'toolkit/aspect'
import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import type Multipoint from '../geometry/Multipoint'
import Point from '../geometry/Point'
import type Polygon from '../geometry/Polygon'
import type Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import { plainMap } from '../layers/drawing/plainMap.fixture'
import GraphicsLayer from '../layers/GraphicsLayer'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import jsapi from '../nls/jsapi'
import Draw, { type DrawOptions, type DrawResult, type DrawType } from './draw'
import { mouseOn, touch } from './draw/pointers.fixture'

const maps: CorvaneMap[] = []
afterEach(() => {
  vi.restoreAllMocks()
  for (const map of maps.splice(0)) {
    map.destroy()
    map.container.remove()
  }
})

/** A map of 400 by 300 pixels. Each pixel is a kilometer or a hundredth of a degree wide. */
function startDrawing(type: DrawType, { options = {}, reference = 102100, x = 0 }: Setting = {}) {
  document.body.style.margin = '0'
  const unit = reference === 4326 ? 0.01 : 1000
  const extent = new Extent(x - 200 * unit, -150 * unit, x + 200 * unit, 150 * unit, reference)
  const map = plainMap(400, 300, { extent }, reference)
  maps.push(map)
  const toolbar = new Draw(map, options)
  const drawn: Geometry[] = []
  toolbar.on('draw-end', ({ geometry }) => drawn.push(geometry))
  toolbar.activate(type)
  /** The vertices of the last drawing, in whole pixels of the map. */
  const pixels = (geometry = drawn.at(-1)) =>
    verticesOf(geometry!).map(([x, y]) => {
      const pixel = map.toScreen({ x: x!, y: y! })
      return [pixel.x, pixel.y]
    })
  const surface = map.root.querySelector<HTMLElement>('.corvane-map-surface')!
  const getNavigation = () => [
    map.isPan,
    map.isDoubleClickZoom,
    map.isRubberBandZoom,
    map.isKeyboardNavigation,
  ]
  return { map, toolbar, drawn, pixels, surface, mouse: mouseOn(surface), getNavigation }
}

interface Setting {
  options?: Partial<DrawOptions>
  reference?: number
  x?: number
}

function verticesOf(geometry: Geometry): number[][] {
  if (geometry instanceof Extent) {
    const { xmin, ymin, xmax, ymax } = geometry
    return [[xmin, ymax], [xmax, ymin]] // biome-ignore format: corners
  }
  if (geometry instanceof Point) return [[geometry.x, geometry.y]]
  const { points, paths, rings } = geometry as Polygon & Polyline & Multipoint
  return points ?? (paths ?? rings)[0]
}

const allEnabled = [true, true, true, true]

it("each click draws a point, and the map's navigation stays on", async () => {
  const { map, toolbar, drawn, pixels, mouse, getNavigation } = startDrawing('point')
  const complete: DrawResult[] = []
  toolbar.on('draw-complete', (event) => complete.push(event))
  expect(getNavigation()).toEqual(allEnabled)
  await mouse.click([100, 120])
  await expect.poll(() => drawn.length).toBe(1)
  expect(pixels()).toEqual([[100, 120]])
  expect(drawn[0]!.spatialReference.equals(map.spatialReference)).toBe(true)
  expect((complete[0]!.geographicGeometry as Point).x).toBeCloseTo(-0.898, 2)
  expect(map.graphics.graphics).toEqual([])
})

it('clicks add vertices to a line, and a double click ends it without zooming the map', async () => {
  const { map, toolbar, drawn, pixels, mouse, getNavigation } = startDrawing('polyline')
  toolbar.on('draw-end', () => toolbar.deactivate())
  await mouse.click([50, 50], [150, 60])
  await mouse.move([200, 200])
  expect(map.graphics.graphics.map(({ geometry }) => pixels(geometry!))).toEqual([
    [[50, 50], [150, 60]],
    [[150, 60], [200, 200]],
  ]) // biome-ignore format: coordinates
  await mouse.click([200, 200], [200, 200])
  expect(drawn).toHaveLength(1)
  expect(pixels()).toEqual([[50, 50], [150, 60], [200, 200]]) // biome-ignore format: coordinates
  expect(map.graphics.graphics).toEqual([])
  expect(getNavigation()).toEqual(allEnabled)
  const { extent } = map
  await new Promise((resolve) => setTimeout(resolve, 350))
  expect(map.extent).toBe(extent)
})

it('polygons are closed, and made clockwise unless their vertex order is respected', async () => {
  const { toolbar, pixels, mouse } = startDrawing('polygon')
  const debug = vi.spyOn(console, 'debug').mockReturnValue()
  const corners: [number, number][] = [[100, 100], [100, 200], [200, 200]] // biome-ignore format: coordinates
  await mouse.click(...corners)
  toolbar.finishDrawing()
  expect(pixels()).toEqual([corners[0], corners[2], corners[1], corners[0]])
  expect(debug).toHaveBeenCalledWith(
    'corvane.toolbars.Draw :  Polygons drawn in anti-clockwise direction will be reversed to be clockwise.',
  )
  toolbar.setRespectDrawingVertexOrder(true)
  await mouse.click(...corners)
  toolbar.finishDrawing()
  expect(pixels()).toEqual([...corners, corners[0]])
})

it('a double click with too few vertices starts over, and finishing requires enough vertices', async () => {
  const { toolbar, drawn, pixels, mouse } = startDrawing('polygon')
  await mouse.click([50, 50], [50, 50])
  expect(drawn).toEqual([])
  await mouse.click([150, 50])
  toolbar.finishDrawing()
  expect(drawn).toEqual([])
  await mouse.click([150, 150])
  toolbar.finishDrawing()
  expect(pixels()).toEqual([[50, 50], [150, 50], [150, 150], [50, 50]]) // biome-ignore format: coordinates

  toolbar.activate('multipoint')
  await mouse.click([50, 50], [150, 50], [150, 50])
  expect(pixels()).toEqual([[50, 50], [150, 50]]) // biome-ignore format: coordinates
  toolbar.finishDrawing()
  expect(pixels()).toEqual([])
})

it('a drag draws a line or an extent without moving the map, and a click draws nothing', async () => {
  const { map, toolbar, drawn, pixels, mouse, getNavigation } = startDrawing('line')
  const { extent } = map
  expect([getNavigation(), map.isScrollWheelZoom]).toEqual([[false, false, false, false], true])
  await mouse.click([30, 30])
  await mouse.drag([50, 60], [100, 100], [150, 90])
  expect(pixels()).toEqual([[50, 60], [150, 90]]) // biome-ignore format: coordinates
  toolbar.activate('extent')
  await mouse.drag([150, 90], [100, 100], [50, 60])
  expect(drawn.map(({ type }) => type)).toEqual(['polyline', 'extent'])
  expect(pixels()).toEqual([[50, 60], [150, 90]]) // biome-ignore format: coordinates
  expect([map.extent, map.graphics.graphics]).toEqual([extent, []])
  toolbar.deactivate()
  expect(getNavigation()).toEqual(allEnabled)
})

it('a freehand line gets a new vertex only after some distance and time', async () => {
  const { toolbar, pixels, mouse } = startDrawing('freehandpolyline', { options: { drawTime: 0 } })
  await mouse.drag([50, 50], [57, 57], [58, 51], [65, 55], [66, 51], [70, 52])
  expect(pixels()).toEqual([[50, 50], [58, 51], [66, 51], [70, 52]]) // biome-ignore format: coordinates
  toolbar.activate('freehandpolygon', { drawTime: 1e6 })
  await mouse.drag([50, 50], [90, 50], [90, 90], [50, 90])
  expect(pixels()).toEqual([[50, 50], [50, 90], [50, 50]]) // biome-ignore format: coordinates
})

/** The outlines after a click, and after a drag by 60 and 80 pixels, relative to where these start. */
// biome-ignore format: outlines
const shapes: [DrawType, number[][], number[][]][] = [
  ['arrow',
    [[0, 0], [-24, 24], [-24, 12], [-96, 12], [-96, -12], [-24, -12], [-24, -24], [0, 0]],
    [[60, 80], [26, 74], [35, 67], [-10, 7], [10, -7], [55, 53], [64, 46], [60, 80]]],
  ['leftarrow',
    [[0, 0], [24, 24], [24, 12], [96, 12], [96, -12], [24, -12], [24, -24], [0, 0]],
    [[0, 0], [15, 80], [15, 40], [60, 40], [60, -40], [15, -40], [15, -80], [0, 0]]],
  ['rightarrow',
    [[0, 0], [-24, 24], [-24, 12], [-96, 12], [-96, -12], [-24, -12], [-24, -24], [0, 0]],
    [[60, 0], [45, 80], [45, 40], [0, 40], [0, -40], [45, -40], [45, -80], [60, 0]]],
  ['uparrow',
    [[0, 0], [-24, 24], [-12, 24], [-12, 96], [12, 96], [12, 24], [24, 24], [0, 0]],
    [[0, 0], [-60, 20], [-30, 20], [-30, 80], [30, 80], [30, 20], [60, 20], [0, 0]]],
  ['downarrow',
    [[0, 0], [-24, -24], [-12, -24], [-12, -96], [12, -96], [12, -24], [24, -24], [0, 0]],
    [[0, 80], [-60, 60], [-30, 60], [-30, 0], [30, 0], [30, 60], [60, 60], [0, 80]]],
  ['triangle',
    [[0, -48], [42, 24], [-42, 24], [0, -48]],
    [[0, -100], [87, 50], [-87, 50], [0, -100]]],
  ['rectangle',
    [[-48, -48], [48, -48], [48, 48], [-48, 48], [-48, -48]],
    [[0, 0], [60, 0], [60, 80], [0, 80], [0, 0]]],
]

it.each(shapes)('a click places the shape "%s", and a drag sets its size', async (type, placed, dragged) => {
  const { drawn, pixels, mouse } = startDrawing(type)
  const relativePixels = () => pixels().map(([x, y]) => [x! - 200, y! - 150])
  await mouse.click([200, 150])
  await expect.poll(() => drawn.length).toBe(1)
  expect(relativePixels()).toEqual(placed)
  await mouse.drag([200, 150], [230, 180], [260, 230])
  expect(relativePixels()).toEqual(dragged)
})

it('circles are round on the screen, even on a map in degrees', async () => {
  const { toolbar, drawn, mouse } = startDrawing('circle', { reference: 4326 })
  const complete = vi.fn()
  after(toolbar, 'onDrawComplete', complete)
  const size = () => {
    const extent = drawn.at(-1)!.getExtent()!
    return [extent.getCenter().x, extent.getWidth(), extent.getHeight()].map((value) =>
      Math.round(value * 100),
    )
  }
  await mouse.click([200, 150])
  await expect.poll(() => drawn.length).toBe(1)
  expect(size()).toEqual([0, 96, 96])
  await mouse.drag([200, 150], [230, 190])
  expect(size()).toEqual([0, 100, 100])
  toolbar.activate('ellipse')
  await mouse.drag([200, 150], [230, 190])
  expect(size()).toEqual([0, 60, 80])
  const [{ geometry, geographicGeometry }] = complete.mock.lastCall as [DrawResult]
  expect(geographicGeometry).not.toBe(geometry)
  expect(geographicGeometry).toEqual(geometry)
})

it('Escape discards the drawing, and the tool stays active', async () => {
  const { map, toolbar, drawn, mouse } = startDrawing('polyline')
  await mouse.click([50, 50], [150, 50])
  await userEvent.keyboard('{Escape}')
  expect(map.graphics.graphics).toEqual([])
  toolbar.activate('rectangle')
  await mouse.move([100, 100])
  await mouse.press()
  await mouse.move([150, 150])
  await userEvent.keyboard('{Escape}')
  await mouse.move([160, 160])
  await mouse.release()
  expect([map.graphics.graphics, drawn]).toEqual([[], []])
  await mouse.drag([100, 100], [150, 150])
  expect(drawn).toHaveLength(1)
})

it('lines and polygons can be drawn by touch and with a pen', async () => {
  const { map, toolbar, pixels, surface } = startDrawing('polygon')
  await touch(surface, [100, 100])
  await touch(surface, [200, 100])
  await Promise.all([touch(surface, [200, 200]), touch(surface, [204, 203])])
  expect(pixels()).toEqual([[100, 100], [200, 100], [200, 200], [100, 100]]) // biome-ignore format: coordinates
  const { extent } = map
  toolbar.activate('line')
  await touch(surface, [50, 60], [100, 100], [150, 90])
  expect(pixels()).toEqual([[50, 60], [150, 90]]) // biome-ignore format: coordinates
  toolbar.activate('polyline')
  await mouseOn(surface, 'pen').click([50, 50], [150, 50], [152, 51])
  expect(pixels()).toEqual([[50, 50], [150, 50]]) // biome-ignore format: coordinates
  expect(map.extent).toBe(extent)
})

it('drawing snaps to features, with the mouse and by touch', async () => {
  const { map, toolbar, pixels, mouse, drawn, surface } = startDrawing('point')
  const layer = new GraphicsLayer()
  map.addLayer(layer)
  for (const x of [100, 300]) layer.add(new Graphic(map.toMap({ x, y: 100 })))
  map.enableSnapping({ alwaysSnap: true })
  toolbar.activate('point')
  await mouse.click([105, 104])
  await mouse.move([297, 98])
  await expect.poll(() => drawn.length).toBe(1)
  expect(pixels()).toEqual([[100, 100]])
  toolbar.activate('line')
  await mouse.drag([95, 95], [200, 200], [205, 205])
  expect(pixels()).toEqual([[100, 100], [205, 205]]) // biome-ignore format: coordinates
  toolbar.activate('polyline')
  await touch(surface, [200, 200])
  await touch(surface, [295, 95])
  toolbar.finishDrawing()
  expect(pixels()).toEqual([[200, 200], [300, 100]]) // biome-ignore format: coordinates
})

it('the tooltip shows the next step, and texts that were changed later are sanitized', async () => {
  const { map, toolbar, mouse } = startDrawing('polyline')
  const { draw } = jsapi.toolbars
  const tooltip = () => map.container.querySelector<HTMLElement>('.tooltip')
  expect(tooltip()!.hidden).toBe(true)
  await mouse.move([50, 50])
  const { left, top } = tooltip()!.getBoundingClientRect()
  const corner = map.container.getBoundingClientRect()
  expect([left - corner.left, top - corner.top]).toEqual([65, 50])
  const texts = [tooltip()!.textContent]
  for (const x of [50, 100, 150]) {
    await mouse.click([x, 50])
    texts.push(tooltip()!.textContent)
  }
  expect(texts).toEqual([draw.start, draw.resume, draw.complete, draw.complete])
  const { addShape } = draw
  draw.addShape = 'Draw the <b>site</b><img src=x onerror="fail()">'
  toolbar.activate('circle')
  draw.addShape = addShape
  expect(tooltip()!.querySelector('b')!.textContent).toBe('site')
  expect(tooltip()!.querySelector('[onerror]')).toBeNull()
  toolbar.activate('circle', { showTooltips: false })
  expect(tooltip()).toBeNull()
})

it("a line continues across the date line, where the map's coordinates start over", async () => {
  const world = 2 * 20037508.342788905
  const { map, toolbar, drawn, mouse } = startDrawing('polyline', { x: world / 2 - 50_000 })
  await mouse.click([200, 150], [300, 150])
  await mouse.drag([200, 100], [150, 100], [100, 100])
  await expect.poll(() => map.extent.getCenter().x).toBeLessThan(0)
  await mouse.click([300, 150])
  toolbar.finishDrawing()
  expect(drawn[0]!.getExtent()!.getWidth()).toBeLessThan(world / 20)
})

it('if the map is destroyed during a drawing, only the navigation that was on before is restored', () => {
  const { map, toolbar } = startDrawing('point')
  const calls: unknown[] = []
  after(toolbar, 'onActivate', (type) => calls.push(`on ${type}`))
  after(toolbar, 'onDeactivate', (type) => calls.push(`off ${type}`))
  map.disablePan()
  toolbar.activate('circle')
  expect(map.isKeyboardNavigation).toBe(false)
  map.destroy()
  toolbar.deactivate()
  expect([map.isPan, map.isKeyboardNavigation]).toEqual([false, true])
  expect(calls).toEqual(['off point', 'on circle', 'off circle', 'off null'])
})

it('an unknown type is logged, and the tool stays inactive', async () => {
  const { toolbar, mouse, drawn, getNavigation } = startDrawing('line')
  const error = vi.spyOn(console, 'error').mockReturnValue()
  toolbar.activate('star' as DrawType)
  expect(error).toHaveBeenCalledWith('Unsupported geometry type: star')
  expect(getNavigation()).toEqual(allEnabled)
  await mouse.drag([50, 60], [100, 100])
  expect(drawn).toEqual([])
})

it('keyboard users end a polygon by entering its last vertex twice', () => {
  const { map, drawn } = startDrawing('polygon')
  const pressEnterAt = (x: number, y: number) =>
    map.onClick({ mapPoint: new Point(x, y, 102100), pointerType: 'keyboard' } as MapPointerEvent)
  pressEnterAt(0, 0)
  pressEnterAt(50000, 0)
  pressEnterAt(50000, 50000)
  expect(drawn).toEqual([])
  pressEnterAt(50000, 50000)
  expect(verticesOf(drawn[0]!)).toHaveLength(4)
})
