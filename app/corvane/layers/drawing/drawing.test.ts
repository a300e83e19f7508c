import { afterEach, expect, it } from 'vitest'
import Extent from '../../geometry/Extent'
import Multipoint from '../../geometry/Multipoint'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import ScreenPoint from '../../geometry/ScreenPoint'
import Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import SimpleRenderer from '../../renderers/SimpleRenderer'
import Font from '../../symbols/Font'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import TextSymbol from '../../symbols/TextSymbol'
import GraphicsLayer from '../GraphicsLayer'
import GraphicDragger from './GraphicDragger'
import { plainMap, waitUntilDrawn } from './plainMap.fixture'

const mercator = { wkid: 102100 }
const world = 2 * 20037508.342788905
const maps: CorvaneMap[] = []
afterEach(() => {
  for (const map of maps.splice(0)) {
    map.destroy()
    map.container.remove()
  }
})

/** A map of 400 by 300 pixels, each a kilometer wide. */
function makeMap(x = 0): CorvaneMap {
  const map = plainMap(400, 300, { extent: new Extent(x - 2e5, -1.5e5, x + 2e5, 1.5e5, mercator) })
  maps.push(map)
  return map
}

const dot = (color: string, size = 12) => new SimpleMarkerSymbol('circle', size, null, color)
const toMapPoint = (map: CorvaneMap, x: number, y: number) => map.toMap({ x, y })

/** The color that a layer shows at a pixel of the map, from the topmost canvas that isn't transparent there. */
function colorAt(layer: GraphicsLayer, x: number, y: number): string {
  for (const canvas of [...layer.getNode()!.querySelectorAll('canvas')].reverse()) {
    if (!canvas.width) continue
    const canvasPoint = new DOMMatrix(canvas.style.transform || undefined).inverse().transformPoint({ x, y })
    const ratio = window.devicePixelRatio
    const [r, g, b, a] = canvas
      .getContext('2d')!
      .getImageData(canvasPoint.x * ratio, canvasPoint.y * ratio, 1, 1).data
    if (a) return [r, g, b].join()
  }
  return ''
}

const [red, blue] = ['255,0,0', '0,0,255']

it('draws markers and lines exactly at their coordinates', async () => {
  const map = makeMap()
  const layer = map.graphics
  const mapPoint = new Point(40_000, 70_000, mercator)
  layer.add(new Graphic(mapPoint, dot('red', 4)))
  const path = [
    [-1e5, -5e4],
    [1e5, -5e4],
  ]
  layer.add(
    new Graphic(
      new Polyline({ paths: [path], spatialReference: mercator }),
      new SimpleLineSymbol('solid', 'blue', 2),
    ),
  )
  await waitUntilDrawn(map)
  const { x, y } = map.toScreen(mapPoint)
  expect([colorAt(layer, x - 1, y - 1), colorAt(layer, x, y), colorAt(layer, x + 3, y)]).toEqual([
    red,
    red,
    '',
  ])
  const lineY = map.toScreen(new Point(0, -5e4, mercator)).y
  expect([-2, -1, 0, 1].map((dy) => colorAt(layer, 200, lineY + dy))).toEqual(['', blue, blue, ''])
})

it('draws and finds graphics in degrees on both sides of the date line', async () => {
  const map = makeMap(world / 2)
  const layer = map.graphics
  layer.add(new Graphic(new Point(-179.5, 0), dot('red')))
  layer.add(new Graphic(new Point(179.5, 0), dot('blue')))
  await waitUntilDrawn(map)
  const offset = (0.5 / 360) * (world / 1000)
  expect([colorAt(layer, 200 + offset, 150), colorAt(layer, 200 - offset, 150)]).toEqual([red, blue])
  expect(map._graphicsAt(new ScreenPoint(200 + offset, 150))).toEqual([layer.graphics[0]])
})

it('the topmost graphic is drawn and found, even after the order or visibility has changed', async () => {
  const map = makeMap()
  const layer = map.graphics
  const [low, high] = ['red', 'blue'].map((color) =>
    layer.add(new Graphic(toMapPoint(map, 100, 100), dot(color))),
  )
  const top = async () => {
    await waitUntilDrawn(map)
    return [colorAt(layer, 100, 100), map._graphicsAt(new ScreenPoint(100, 100))[0]]
  }
  expect(await top()).toEqual([blue, high])
  low!.getShape()!.moveToFront()
  expect(await top()).toEqual([red, low])
  low!.getShape()!.moveToBack()
  expect(await top()).toEqual([blue, high])
  high!.hide()
  expect(await top()).toEqual([red, low])
  layer.remove(low!)
  expect(await top()).toEqual(['', undefined])
})

it('many graphics stay in place when the map moves, and those with a transform are drawn above them', async () => {
  const map = makeMap()
  const layer = new GraphicsLayer()
  layer.setRenderer(new SimpleRenderer(dot('red')))
  const graphics = Array.from(
    { length: 3000 },
    (_, i) => new Graphic(toMapPoint(map, 20 + 20 * (i % 10), 20 + 20 * (Math.floor(i / 10) % 10))),
  )
  for (const graphic of graphics) layer.add(graphic)
  map.addLayer(layer)
  await waitUntilDrawn(map)
  expect([colorAt(layer, 40, 60), colorAt(layer, 50, 60)]).toEqual([red, ''])
  await map.setExtent(map.extent.offset(10_000, 0))
  await waitUntilDrawn(map)
  expect([colorAt(layer, 40, 60), colorAt(layer, 50, 60)]).toEqual(['', red])

  const moved = layer.add(new Graphic(toMapPoint(map, 300, 200), dot('blue')))
  moved.getShape()!.setTransform({ dx: 30 })
  await waitUntilDrawn(map)
  expect([colorAt(layer, 300, 200), colorAt(layer, 330, 200)]).toEqual(['', blue])
  expect(layer._graphicsAt(new ScreenPoint(330, 200))).toEqual([moved])
  moved.getShape()!.setTransform(null)
  await waitUntilDrawn(map)
  expect([colorAt(layer, 300, 200), colorAt(layer, 330, 200)]).toEqual([blue, ''])
})

/** A layer with too many points to redraw for each frame. They are 20 pixels apart, and most are below the map. */
function addManyPoints(map: CorvaneMap, symbol: SimpleMarkerSymbol): GraphicsLayer {
  const layer = new GraphicsLayer()
  layer.setRenderer(new SimpleRenderer(symbol))
  for (let i = 0; i < 3000; i++)
    layer.add(new Graphic(toMapPoint(map, 10 + 20 * (i % 20), 10 + 20 * Math.floor(i / 20))))
  map.addLayer(layer)
  return layer
}

it('a change to one of many graphics shows in the next frame, in the same drawing order', async () => {
  const map = makeMap()
  const layer = addManyPoints(map, dot('red', 16))
  await waitUntilDrawn(map)
  const [graphic, next] = layer.graphics as [Graphic, Graphic]
  const readColors = () => {
    map.engineMap.renderSync()
    return [10, 19, 30].map((x) => colorAt(layer, x, 10))
  }
  expect(readColors()).toEqual([red, '', red])
  // The graphic is still drawn below its neighbor, even where the larger symbol overlaps it.
  graphic.setSymbol(dot('blue', 30))
  expect(readColors()).toEqual([blue, blue, red])
  graphic.setGeometry(toMapPoint(map, 30, 10))
  expect(readColors()).toEqual(['', blue, red])
  next.hide()
  expect(readColors()).toEqual(['', blue, blue])
  next.show()
  layer.remove(graphic)
  expect(readColors()).toEqual(['', '', red])
})

it('transparent colors blend the same way with many graphics as with a few', async () => {
  const map = makeMap()
  const [redSymbol, blueSymbol] = [
    [255, 0, 0, 0.5],
    [0, 0, 255, 0.5],
  ].map((color) => new SimpleMarkerSymbol('circle', 12, null, color as [number, number, number, number]))
  const smallLayer = map.graphics
  const largeLayer = addManyPoints(map, redSymbol!)
  for (const layer of [smallLayer, largeLayer]) {
    if (layer === smallLayer) layer.add(new Graphic(toMapPoint(map, 50, 50), redSymbol))
    layer.add(new Graphic(toMapPoint(map, 50, 50), blueSymbol))
  }
  await waitUntilDrawn(map)
  const readPixel = (layer: GraphicsLayer) => {
    const canvas = [...layer.getNode()!.querySelectorAll('canvas')].find(({ width }) => width)!
    const { x, y } = new DOMMatrix(canvas.style.transform || undefined)
      .inverse()
      .transformPoint({ x: 50, y: 50 })
    return [...canvas.getContext('2d')!.getImageData(x, y, 1, 1).data]
  }
  const expected = readPixel(smallLayer)
  expect(expected[3]).toBeGreaterThan(180)
  for (const [i, value] of readPixel(largeLayer).entries())
    expect(Math.abs(value - expected[i]!)).toBeLessThan(4)
})

it('many graphics are drawn in the right place in every frame while the map moves', async () => {
  const map = makeMap()
  const layer = addManyPoints(map, dot('red'))
  await waitUntilDrawn(map)
  const { x, y } = layer.graphics[6 * 20 + 9]!.geometry as Point
  const colors = new Set<string>()
  map.engineMap.on('postrender', () => {
    const [px, py] = map.engineMap.getPixelFromCoordinate([x, y]) as [number, number]
    colors.add(colorAt(layer, px, py))
  })
  await map.setExtent(map.extent.expand(0.25))
  await map.setExtent(map.extent.expand(4).offset(5e4, 0))
  await waitUntilDrawn(map)
  expect([...colors]).toEqual([red])
})

it('a polygon with many vertices is drawn in every frame after the user drops it', async () => {
  const map = makeMap()
  const ring = Array.from({ length: 10_000 }, (_, i) => {
    const angle = (i / 5000) * Math.PI
    return [-1e5 + 4e4 * Math.cos(angle), 4e4 * Math.sin(angle)]
  })
  const shape = new Polygon({ rings: [ring], spatialReference: mercator })
  const graphic = map.graphics.add(new Graphic(shape, new SimpleFillSymbol('solid', null, 'red')))
  await waitUntilDrawn(map)
  graphic.getShape()!.setTransform({ dx: 200 })
  await waitUntilDrawn(map)
  const colors = new Set<string>()
  map.engineMap.on('postrender', () => {
    colors.add([100, 300].map((x) => colorAt(map.graphics, x, 150)).join(' '))
  })
  const rings = [ring.map(([x, y]) => [x! + 2e5, y!])]
  graphic.setGeometry(new Polygon({ rings, spatialReference: mercator }))
  graphic.getShape()!.setTransform(null)
  await waitUntilDrawn(map)
  expect([...colors]).toEqual([` ${red}`])
})

it('shapes that extend far beyond the map are drawn exactly, and their dashes stay in place', async () => {
  const map = plainMap(400, 300, { extent: new Extent(-20, -15, 20, 15, mercator) })
  maps.push(map)
  const layer = map.graphics
  const dashed = new SimpleLineSymbol('dash', 'blue', 10)
  const far = 2e7
  const ring = [
    [-far, 0],
    [-far, far],
    [far, far],
    [far, 0],
    [-far, 0],
  ]
  const area = new Polygon({ rings: [ring], spatialReference: mercator })
  layer.add(new Graphic(area, new SimpleFillSymbol('solid', new SimpleLineSymbol('solid', 'blue', 2), 'red')))
  await waitUntilDrawn(map)
  const edge = map.toScreen(new Point(0, 0, mercator)).y
  expect([-3, -1, 0, 2].map((dy) => colorAt(layer, 100, edge + dy))).toEqual([red, blue, blue, ''])

  layer.clear()
  layer.add(
    new Graphic(new Polyline({ paths: [ring.slice(0, 4).reverse()], spatialReference: mercator }), dashed),
  )
  layer.add(
    new Graphic(
      new Polyline({
        paths: [
          [
            [-far, 0],
            [far, 0],
          ],
        ],
        spatialReference: mercator,
      }),
      dashed,
    ),
  )
  await waitUntilDrawn(map)
  const dashes = () => Array.from({ length: 300 }, (_, x) => (colorAt(layer, x, edge) ? '#' : ' ')).join('')
  const before = dashes()
  expect(before).toMatch(/ {29,31}#{39,41} {29,31}/)
  await map.setExtent(map.extent.offset(2, 0))
  await waitUntilDrawn(map)
  expect(dashes().slice(0, 250)).toBe(before.slice(20, 270))
})

it('hits fills, outlines, texts, and large markers, but no empty space', async () => {
  const map = makeMap()
  const layer = map.graphics
  const square = (x: number) => {
    const [low, high] = [toMapPoint(map, x, 140), toMapPoint(map, x + 40, 100)]
    return Polygon.fromExtent(new Extent(low.x, low.y, high.x, high.y, mercator))
  }
  const outline = new SimpleLineSymbol('solid', 'black', 2)
  const full = layer.add(new Graphic(square(20), new SimpleFillSymbol('solid', outline, [0, 0, 0, 0])))
  const empty = layer.add(new Graphic(square(80), new SimpleFillSymbol('none', outline)))
  const text = new TextSymbol('A long text', new Font(20, undefined, undefined, undefined, 'Arial')).setAngle(
    90,
  )
  const label = layer.add(new Graphic(toMapPoint(map, 200, 120), text))
  const large = layer.add(new Graphic(toMapPoint(map, 300, 120), dot('red', 100)))
  const hit = (x: number, y: number) => map._graphicsAt(new ScreenPoint(x, y))[0]
  expect([hit(40, 120), hit(100, 120), hit(81, 120), hit(70, 120)]).toEqual([
    full,
    undefined,
    empty,
    undefined,
  ])
  // The text runs downward.
  expect([hit(206, 160), hit(240, 120)]).toEqual([label, undefined])
  expect([hit(345, 120), hit(310, 120 - 1e-10), hit(340, 160)]).toEqual([large, large, undefined])
  layer.disableMouseEvents()
  expect(hit(40, 120)).toBeUndefined()
  layer.enableMouseEvents()
  expect(hit(40, 120)).toBe(full)
  const neighbor = layer.add(new Graphic(square(60), full.symbol))
  expect([hit(58, 120), hit(62, 120)]).toEqual([full, neighbor])
  // A line comes before the area under it, even if it is only nearly hit. A line that is hit exactly comes first.
  const [left, right] = [30, 33].map((x) => {
    const path = [toMapPoint(map, x, 105), toMapPoint(map, x, 135)]
    return layer.add(new Graphic(new Polyline(mercator).addPath(path), new SimpleLineSymbol()))
  })
  expect([hit(28, 120), hit(30, 120), hit(36, 120), hit(42, 120)]).toEqual([left, left, right, full])
  // A thin line on top of a thick one can be hit, too.
  const path = [toMapPoint(map, 45, 105), toMapPoint(map, 45, 135)]
  const [, thin] = [14, 1].map((width) => {
    const symbol = new SimpleLineSymbol('solid', 'black', width)
    return layer.add(new Graphic(new Polyline(mercator).addPath(path), symbol))
  })
  expect(hit(47, 120)).toBe(thin)
})

it('returns the corners of a rotated text before it is drawn', () => {
  const map = makeMap()
  const text = new TextSymbol('Corner', new Font(20))
    .setHorizontalAlignment('left')
    .setVerticalAlignment('top')
  const graphic = map.graphics.add(new Graphic(toMapPoint(map, 100, 100), text))
  const corners = () => graphic.getShape()!.getTransformedBoundingBox()
  const [width, height] = [corners()[1]!.x - 100, corners()[3]!.y - 100]
  expect([width > 40, height > 15, corners()[0]]).toEqual([true, true, { x: 100, y: 100 }])
  graphic.setSymbol(text.setAngle(90))
  expect(corners()[1]).toEqual({ x: expect.closeTo(100), y: expect.closeTo(100 + width) })
  const box = graphic.getNode()!.getBoundingClientRect()
  expect([box.width, box.height]).toEqual([expect.closeTo(height), expect.closeTo(width)])
})

function firePointerEvent(map: CorvaneMap, type: string, x: number, y: number): void {
  const surface = map.root.querySelector<HTMLElement>('.corvane-map-surface')!
  // A simulated pointer can't be captured.
  surface.setPointerCapture = () => {}
  const box = surface.getBoundingClientRect()
  const options = {
    clientX: box.left + x,
    clientY: box.top + y,
    pointerId: 7,
    pointerType: 'mouse',
    bubbles: true,
  }
  surface.dispatchEvent(new PointerEvent(type, options))
}

it("dragging a graphic lasts until release, even outside the map, and doesn't move the map", async () => {
  const map = makeMap()
  const layer = map.graphics
  const graphic = layer.add(new Graphic(toMapPoint(map, 100, 100), dot('red')))
  await waitUntilDrawn(map)
  const { extent } = map
  const log: string[] = []
  for (const type of ['mouse-over', 'mouse-down', 'mouse-drag', 'mouse-up', 'mouse-out'] as const)
    layer.on(type, (event) => log.at(-1) !== type && event.graphic === graphic && log.push(type))
  const grip = {
    shape: graphic.getShape(),
    cursor: 'move',
    press: () => log.push('press'),
    startMove: () => log.push('startMove'),
    move: () => log.at(-1) === 'mouse-drag' && log.push('move'),
    release: () => log.push('release'),
  }
  const dragger = new GraphicDragger(map, (event) => (event.graphic === graphic ? grip : null))

  firePointerEvent(map, 'pointermove', 100, 100)
  firePointerEvent(map, 'pointerdown', 100, 100)
  for (const x of [110, 200, 500]) firePointerEvent(map, 'pointermove', x, 100)
  expect(graphic.getShape()!.getTransform()).toMatchObject({ xx: 1, dx: 400, dy: 0 })
  firePointerEvent(map, 'pointerup', 500, 100)
  expect(log).toEqual([
    ...['mouse-over', 'mouse-down', 'press', 'mouse-drag', 'startMove'],
    ...['mouse-drag', 'move', 'mouse-drag', 'move', 'mouse-up', 'release'],
  ])
  expect(map.extent).toBe(extent)

  // Without the dragger, dragging the graphic moves the map.
  dragger.destroy()
  graphic.getShape()!.setTransform(null)
  firePointerEvent(map, 'pointerdown', 100, 100)
  firePointerEvent(map, 'pointermove', 150, 100)
  firePointerEvent(map, 'pointerup', 150, 100)
  await expect.poll(() => map.extent).not.toBe(extent)
})

it('moves a single marker of a multipoint', async () => {
  const map = makeMap()
  const points = new Multipoint({ points: [], spatialReference: mercator })
  for (const x of [100, 200]) points.addPoint(toMapPoint(map, x, 100))
  const graphic = map.graphics.add(new Graphic(points, dot('red')))
  await waitUntilDrawn(map)
  const shape = graphic.getShape()!
  shape.child(1)!.setTransform({ dy: 50 })
  await waitUntilDrawn(map)
  const results = [
    [100, 100],
    [200, 100],
    [200, 150],
  ].map(([x, y]) => [colorAt(map.graphics, x!, y!), shape.indexAt({ x: x!, y: y! })])
  expect(results).toEqual([
    [red, 0],
    ['', -1],
    [red, 1],
  ])
})
