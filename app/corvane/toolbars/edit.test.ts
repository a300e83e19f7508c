import { after } from 'toolkit/aspect'
import { afterEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Multipoint from '../geometry/Multipoint'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import { plainMap, waitUntilDrawn } from '../layers/drawing/plainMap.fixture'
import GraphicsLayer from '../layers/GraphicsLayer'
import type CorvaneMap from '../map'
import Font from '../symbols/Font'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import TextSymbol from '../symbols/TextSymbol'
import { mouseOn, touch } from './draw/pointers.fixture'
import Edit, { type EditEvents, type EditOptions } from './edit'

type Pixel = [x: number, y: number]
type Coordinates = { x: number; y: number }
const { MOVE, EDIT_VERTICES, SCALE, ROTATE, EDIT_TEXT } = Edit
const maps: CorvaneMap[] = []
afterEach(() => {
  for (const map of maps.splice(0)) {
    map.destroy()
    map.container.remove()
  }
})

const symbols: Record<string, () => MapSymbol> = {
  point: () => new SimpleMarkerSymbol('circle', 12, null, 'red'),
  multipoint: () => new SimpleMarkerSymbol('circle', 12, null, 'red'),
  polyline: () => new SimpleLineSymbol('solid', 'red', 3),
  polygon: () => new SimpleFillSymbol('solid', new SimpleLineSymbol('solid', 'red', 1), 'red'),
}

/** A map of 400 by 300 pixels, each a kilometer wide, with a graphic that is being edited. */
async function edit(
  tool: number,
  createGeometry: (pixelToMap: (pixel: Pixel) => Pixel) => Geometry,
  setting: Setting = {},
) {
  const { symbol, reference = 102100, options, x = 0 } = setting
  document.body.style.margin = '0'
  const map = plainMap(400, 300, { extent: new Extent(x - 2e5, -1.5e5, x + 2e5, 1.5e5, 102100) })
  maps.push(map)
  const layer = new GraphicsLayer()
  map.addLayer(layer)
  const geometry = createGeometry(([left, top]) => {
    const { x, y } = map.toMap({ x: left, y: top })
    return [x, y]
  }).setSpatialReference(map.spatialReference)
  const graphic = new Graphic(project(geometry, { wkid: reference }), symbol ?? symbols[geometry.type]!())
  layer.add(graphic)
  await waitUntilDrawn(map)
  const toolbar = new Edit(map, options)
  const log: string[] = []
  const names = 'graphic vertex scale rotate'.split(' ')
  const steps = ['move-start', 'first-move', 'start', 'move-stop', 'stop', 'click', 'add', 'delete']
  for (const type of [
    'activate',
    'deactivate',
    ...names.flatMap((name) => steps.map((step) => `${name}-${step}`)),
  ])
    toolbar.on(type as keyof EditEvents, () => log.push(type))
  toolbar.activate(tool, graphic)
  await waitUntilDrawn(map)
  /** The vertices of the graphic's parts, in whole pixels. */
  const pixels = () =>
    partsOf(project(graphic.geometry!, map.spatialReference)).map((part) =>
      part.map(([x, y]) => {
        const pixel = map.toScreen({ x: x!, y: y! })
        return [pixel.x, pixel.y]
      }),
    )
  const surface = map.root.querySelector<HTMLElement>('.corvane-map-surface')!
  const countHandles = () =>
    map.graphics.graphics.filter(({ geometry, visible }) => visible && geometry?.type === 'point').length
  return { map, layer, graphic, toolbar, log, pixels, surface, mouse: mouseOn(surface), countHandles }
}

interface Setting {
  symbol?: MapSymbol
  reference?: number
  options?: Partial<EditOptions>
  /** The x-coordinate of the map's center. */
  x?: number
}

function partsOf(geometry: Geometry): number[][][] {
  if (geometry instanceof Point) return [[[geometry.x, geometry.y]]]
  const { points, paths, rings } = geometry as Polygon & Polyline & Multipoint
  return points ? [points] : (paths ?? rings)
}

const line =
  (...pixels: Pixel[]) =>
  (pixelToMap: (pixel: Pixel) => Pixel) =>
    new Polyline().addPath(pixels.map(pixelToMap))
const area =
  (...rings: Pixel[][]) =>
  (pixelToMap: (pixel: Pixel) => Pixel) =>
    rings.reduce((polygon, ring) => polygon.addRing([...ring, ring[0]!].map(pixelToMap)), new Polygon())
const point = (pixel: Pixel) => (pixelToMap: (pixel: Pixel) => Pixel) => new Point(pixelToMap(pixel))
const square: Pixel[] = [
  [100, 100],
  [200, 100],
  [200, 200],
  [100, 200],
]

it("a dragged graphic gets its new geometry on release, and a click doesn't move it", async () => {
  const { map, graphic, toolbar, log, pixels, mouse, countHandles } = await edit(
    MOVE | EDIT_VERTICES,
    area(square),
  )
  const { geometry } = graphic
  const { extent } = map
  const clicks: unknown[] = []
  map.on('click', (event) => clicks.push(event))
  toolbar.on('graphic-click', ({ info }) => clicks.push(info.screenPoint.x))
  await mouse.click([150, 150])
  expect(toolbar.getCurrentState()).toEqual({ tool: 3, graphic, isModified: false })

  await mouse.move([150, 150])
  await mouse.press()
  expect(countHandles()).toBe(8)
  await mouse.move([160, 150], [170, 180])
  expect(graphic.geometry).toBe(geometry)
  const { dx, dy } = graphic.getShape()!.getTransform()!
  expect([dx, dy].map(Math.round)).toEqual([20, 30])
  expect(countHandles()).toBe(0)
  await mouse.release()
  expect(pixels()).toEqual([
    [
      [120, 130],
      [220, 130],
      [220, 230],
      [120, 230],
      [120, 130],
    ],
  ])
  expect(countHandles()).toBe(8)
  expect(map.extent).toBe(extent)
  // A drag that ends where it started counts as a click.
  await mouse.drag([150, 150], [190, 150], [150, 150])
  expect(countHandles()).toBe(8)
  const moved = ['graphic-move-start', 'graphic-first-move', 'graphic-move-stop']
  expect(log).toEqual([
    ...['activate', 'graphic-move-start', 'graphic-move-stop', 'graphic-click'],
    ...[...moved, ...moved, 'graphic-click'],
  ])
  // The map doesn't report clicks on the graphic, even after the time for a double click has passed.
  await new Promise((resolve) => setTimeout(resolve, 350))
  expect(clicks).toEqual([150, 150])

  const ends: unknown[] = []
  toolbar.on('deactivate', ({ info }) => ends.push(info))
  toolbar.deactivate()
  toolbar.deactivate()
  expect(ends).toEqual([{ isModified: true }])
  expect(map.graphics.graphics).toEqual([])

  // A polygon that covers the whole map can't be dragged.
  const around = [-50, 450].flatMap((x): Pixel[] => [
    [x, x < 0 ? 350 : -50],
    [x, x < 0 ? -50 : 350],
  ])
  // On a map across the date line, the polygon may be in the next copy of the world.
  const next = around.map(([x, y]): Pixel => [x + 40_075, y])
  for (const ring of [around, next]) {
    const large = await edit(MOVE, area(ring))
    await large.mouse.drag([150, 150], [190, 150])
    expect(large.log).toEqual(['activate'])
    large.map.container.remove()
  }
  // A polygon with a gap can be dragged: the gap's sides are visible, though none of its corners are.
  const gap: Pixel[] = [
    [250, -40],
    [250, 340],
    [300, 340],
    [300, -40],
  ]
  const divided = await edit(MOVE, area(around, gap))
  await divided.mouse.drag([150, 150], [190, 150])
  expect(divided.log).toContain('graphic-move-stop')
})

it('vertices can be moved, added, and deleted, and the handles are updated', async () => {
  const { map, toolbar, log, pixels, mouse, surface, countHandles } = await edit(
    MOVE | EDIT_VERTICES | SCALE,
    line([50, 50], [150, 50], [150, 150]),
  )
  expect(countHandles()).toBe(5 + 8)
  const infos: [boolean, number][] = []
  for (const type of ['vertex-move-stop', 'vertex-add', 'vertex-delete'] as const)
    toolbar.on(type, ({ vertexinfo: { isGhost, pointIndex } }) => infos.push([isGhost, pointIndex]))
  await mouse.move([150, 100])
  await mouse.press()
  await mouse.move([180, 110])
  expect(map.isScrollWheelZoom).toBe(false)
  await mouse.release()
  expect(map.isScrollWheelZoom).toBe(true)
  expect(pixels()).toEqual([[[50, 50], [150, 50], [180, 110], [150, 150]]]) // biome-ignore format: coordinates
  expect(infos).toEqual([[true, 2], [false, 2]]) // biome-ignore format: pairs
  const { _vertexMovers: vertices, _mpVertexMovers: midpoints } = toolbar._vertexEditor!
  for (const [list, length] of [[vertices[0]!, 4], [midpoints[0]!, 3]] as const) // biome-ignore format: pairs
    expect(list.map(({ ptIndex, segLength }) => [ptIndex, segLength])).toEqual(
      Array.from({ length }, (_, index) => [index, length]),
    )

  // A right click opens a menu for deleting.
  const deleteAt = async (x: number, y: number) => {
    surface.dispatchEvent(
      new PointerEvent('contextmenu', { clientX: x, clientY: y, bubbles: true, cancelable: true }),
    )
    await userEvent.click(map.root.querySelector('[role=menuitem]:enabled')!)
  }
  await deleteAt(50, 50)
  await deleteAt(150, 150)
  expect(pixels()).toEqual([[[150, 50], [180, 110]]]) // biome-ignore format: coordinates
  expect(infos.slice(2)).toEqual([[false, 0], [false, 2]]) // biome-ignore format: pairs
  await expect(deleteAt(150, 50)).rejects.toThrow()
  expect(log.filter((type) => !type.startsWith('vertex-'))).toEqual(['activate'])
})

it("moving the first vertex of a ring keeps the ring closed, and doesn't change other rings", async () => {
  const hole: Pixel[] = [
    [130, 130],
    [130, 170],
    [170, 170],
  ]
  const { pixels, mouse } = await edit(EDIT_VERTICES, area(square, hole), { reference: 4326 })
  await mouse.drag([130, 130], [140, 120])
  // The closing segment also has a handle for a new vertex.
  await mouse.drag([100, 150], [90, 150])
  expect(pixels()).toEqual([
    [...square, [90, 150], square[0]],
    [[140, 120], ...hole.slice(1), [140, 120]],
  ])
})

it('each point of a multipoint can be dragged by its marker', async () => {
  const { log, pixels, mouse } = await edit(
    MOVE | EDIT_VERTICES,
    (pixelToMap) => new Multipoint({ points: ([[100, 100], [200, 100]] as Pixel[]).map(pixelToMap) }), // biome-ignore format: coordinates
  )
  await mouse.drag([200, 100], [210, 150])
  expect(pixels()).toEqual([[[100, 100], [210, 150]]]) // biome-ignore format: coordinates
  expect(log).toEqual(['activate', 'vertex-move-start', 'vertex-first-move', 'vertex-move-stop'])
})

it('a finger can drag a vertex from 20 pixels away, and a long press offers to delete one', async () => {
  const { map, log, pixels, surface } = await edit(EDIT_VERTICES, line([100, 100], [300, 100]))
  await touch(surface, [100, 120], [120, 150], [140, 200])
  expect(pixels()).toEqual([[[140, 180], [300, 100]]]) // biome-ignore format: coordinates
  expect(log).toContain('vertex-first-move')
  surface.setPointerCapture = () => {}
  const options = { clientX: 300, clientY: 115, pointerId: 7, pointerType: 'touch', bubbles: true }
  surface.dispatchEvent(new PointerEvent('pointerdown', options))
  await expect.poll(() => map.root.querySelector('[role=menu]')).not.toBeNull()
  surface.dispatchEvent(new PointerEvent('pointerup', options))
  expect(map.root.querySelector('[role=menu]')).not.toBeNull()
})

it('a pinch that starts on the graphic zooms the map', async () => {
  const { map, log, surface } = await edit(MOVE, area(square))
  surface.setPointerCapture = () => {}
  const scale = map.getScale()
  const fingers: Pixel[] = [
    [140, 150],
    [160, 150],
  ]
  const send = (type: string, finger: number, spread = 0) => {
    const [x, y] = fingers[finger]!
    const clientX = x + (finger ? spread : -spread)
    const options = { clientX, clientY: y, pointerId: finger + 1, pointerType: 'touch', bubbles: true }
    surface.dispatchEvent(new PointerEvent(type, options))
  }
  for (const finger of [0, 1]) send('pointerdown', finger)
  for (const spread of [20, 40]) for (const finger of [0, 1]) send('pointermove', finger, spread)
  for (const finger of [0, 1]) send('pointerup', finger, 40)
  await expect.poll(() => map.getScale()).toBeLessThan(scale / 2)
  expect(log).toEqual(['activate', 'graphic-move-start', 'graphic-move-stop'])
})

it.each([
  ['an edge handle scales in one direction', SCALE, {}, [200, 150], [300, 150], [100, 300, 100, 200]],
  [
    'with uniform scaling, an edge handle scales around the center',
    SCALE,
    { uniformScaling: true },
    [200, 150],
    [250, 150],
    [50, 250, 50, 250],
  ],
  [
    'a handle dragged past the opposite side mirrors the graphic',
    SCALE,
    {},
    [200, 150],
    [50, 170],
    [50, 100, 100, 200],
  ],
  [
    'a corner handle scales in both directions',
    SCALE | ROTATE,
    {},
    [200, 200],
    [250, 280],
    [100, 250, 100, 280],
  ],
  [
    'the rotation handle turns the graphic by 90 degrees',
    ROTATE,
    {},
    [150, 84],
    [200, 134],
    [100, 200, 100, 200],
  ],
] as const)(
  'the handles of the box scale and rotate a graphic: %s',
  async (_, tool, options, from, to, [left, right, top, bottom]) => {
    const { toolbar, log, pixels, mouse, countHandles } = await edit(tool, area(square), { options })
    expect(countHandles()).toBe({ [SCALE]: 8, [ROTATE]: 1, [SCALE | ROTATE]: 9 }[tool])
    const angles: number[] = []
    toolbar.on('rotate', ({ info }) => angles.push(Math.round(info.angle)))
    await mouse.drag([...from], [...to])
    const [ring] = pixels() as [Pixel[]]
    const [xs, ys] = [ring.map(([x]) => x), ring.map(([, y]) => y)]
    expect([Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]).toEqual([
      left,
      right,
      top,
      bottom,
    ])
    const kind = tool === ROTATE ? 'rotate' : 'scale'
    expect(log).toEqual(['activate', `${kind}-start`, `${kind}-first-move`, `${kind}-stop`])
    if (kind === 'rotate') {
      // Clockwise: the top left corner is now at the top right.
      expect(ring[0]).toEqual([200, 100])
      expect(angles).toEqual([90])
    }
  },
)

it('a graphic can be dragged in any copy of the world', async () => {
  const world = 2 * 20037508.342788905
  const { graphic, mouse, surface } = await edit(MOVE | SCALE, area(square), { x: world / 2 })
  const before = graphic.geometry!.getExtent()!
  // The map shows the normal range of longitudes, but the polygon is beyond it.
  await mouse.drag([200, 150], [250, 150])
  await mouse.drag([150, 150], [170, 150])
  const { xmin, xmax } = graphic.geometry!.getExtent()!
  expect(surface.isConnected).toBe(true)
  expect([xmin - before.xmin, xmax - before.xmax].map((length) => Math.round(length / 1000))).toEqual([
    20, 70,
  ])
})

it('a text can be moved, resized, and rotated, and its marker moves with it', async () => {
  const symbol = new TextSymbol('Harbour', new Font(20))
  const { map, graphic, log, pixels, mouse, countHandles, toolbar } = await edit(
    MOVE | SCALE | ROTATE,
    point([200, 150]),
    {
      symbol,
    },
  )
  // Four corners, the handle for rotating, and the marker.
  expect(countHandles()).toBe(6)
  expect(map.graphics.graphics.some(({ geometry }) => geometry === graphic.geometry)).toBe(true)
  await mouse.drag([200, 150], [200, 180])
  expect(pixels()).toEqual([[[200, 180]]])
  expect(countHandles()).toBe(6)
  const [start] = toolbar._boxEditor!._getBoxCoords(true) as [Coordinates]
  // Drag the corner to twice its distance from the text's location.
  await mouse.drag([start.x, start.y], [2 * start.x - 200, 2 * start.y - 180])
  expect((graphic.symbol as TextSymbol).font.size).toBeCloseTo(40, 0)
  const [, top, , , , , , , rotateHandle] = toolbar._boxEditor!._getBoxCoords(true) as Coordinates[]
  await mouse.drag([rotateHandle!.x, rotateHandle!.y], [rotateHandle!.x + 180 - top!.y, rotateHandle!.y])
  expect((graphic.symbol as TextSymbol).angle).toBeCloseTo(45, 0)
  expect(graphic.symbol).not.toBe(symbol)
  expect(log.at(-1)).toBe('rotate-stop')
})

it("a form for the text's appearance is open while the text is edited", async () => {
  const symbol = new TextSymbol('Harbour', new Font(20))
  const { map, graphic, toolbar } = await edit(SCALE, point([200, 150]), { symbol })
  const form = () => map.root.querySelector<HTMLElement>('.corvaneSymbolEditor')
  await expect.poll(() => form()?.hidden).toBe(false)
  const outline = () => map.graphics.graphics.find(({ geometry }) => geometry?.type === 'polyline')!.geometry
  const before = outline()!.getExtent()!.getWidth()
  await userEvent.fill(form()!.querySelector('[type=text]')!, '40')
  await userEvent.click(form()!.querySelector('[title=Bold]')!)
  const { font } = graphic.symbol as TextSymbol
  expect([font.size, font.weight, symbol.font.weight]).toEqual([40, 'bold', 'normal'])
  expect(outline()!.getExtent()!.getWidth()).toBeGreaterThan(2 * before)
  toolbar.deactivate()
  expect(form()!.hidden).toBe(true)
})

it('a text can be edited in place on the map', async () => {
  const symbol = new TextSymbol('abc', new Font(20))
  const { map, layer, graphic, toolbar, mouse } = await edit(MOVE | EDIT_TEXT, point([200, 150]), { symbol })
  const ends: Graphic[] = []
  after(toolbar, 'onTextEditEnd', (ended) => ends.push(ended))
  await mouse.click([200, 145], [200, 145])
  const box = () => map.container.querySelector('input.corvaneTextEditorInput') as HTMLInputElement | null
  await expect.poll(box).not.toBeNull()
  expect([box()!.value, graphic.visible, map.graphics.graphics.length]).toEqual(['abc', false, 0])
  await userEvent.keyboard('{End}d{Escape}')
  expect(box()).not.toBeNull()
  await userEvent.keyboard('{Enter}')
  expect([(graphic.symbol as TextSymbol).text, graphic.visible, box()]).toEqual(['abcd', true, null])
  expect(ends).toEqual([graphic])

  // An empty text is removed from the map.
  toolbar.activate(MOVE | EDIT_TEXT, graphic)
  toolbar._textEditor!._addTextBox(graphic)
  box()!.value = ''
  toolbar.deactivate()
  expect([box(), layer.graphics]).toEqual([null, []])
})

it('the text box for a rotated text is as wide as the text is long', async () => {
  const symbol = new TextSymbol('Harbour', new Font(20)).setAngle(120) as TextSymbol
  const { map, graphic, toolbar } = await edit(MOVE | EDIT_TEXT, point([200, 150]), { symbol })
  const straight = new Graphic(graphic.geometry, new TextSymbol('Harbour', new Font(20)))
  map.graphics.add(straight)
  const [start, end] = straight.getShape()!.getTransformedBoundingBox() as [Coordinates, Coordinates]
  toolbar._textEditor!._addTextBox(graphic)
  const { minWidth } = map.container.querySelector<HTMLElement>('.corvaneTextEditorInput')!.style
  expect(Number.parseFloat(minWidth)).toBeCloseTo(end.x - start.x, 1)
})

it("tools that don't fit the graphic are refused, and leave nothing on the map", async () => {
  const symbol = new TextSymbol('abc')
  const { map, graphic, toolbar, log } = await edit(MOVE, point([200, 150]), { symbol })
  expect(() => toolbar.activate(EDIT_TEXT, graphic)).toThrow(
    '[corvane.toolbars.Edit::activate] Unable to activate the tool.',
  )
  expect(log).toEqual(['activate', 'deactivate'])
  expect(toolbar.getCurrentState()).toEqual({ tool: 0, graphic, isModified: false })
  expect(map.graphics.graphics).toEqual([])
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(map.root.querySelector('.corvaneSymbolEditor:not([hidden])')).toBeNull()
  graphic.setSymbol(symbols['point']!())
  expect(() => toolbar.activate(SCALE | ROTATE, graphic)).toThrow()
})

it('a dragged point moves exactly to where it snaps', async () => {
  const { map, layer, graphic, pixels, mouse } = await edit(MOVE, point([100, 100]))
  layer.add(new Graphic(new Point(map.toMap({ x: 200, y: 200 }).toJson()), symbols['point']!()))
  map.enableSnapping({ alwaysSnap: true })
  await mouse.drag([100, 100], [150, 150], [206, 195])
  expect(pixels()).toEqual([[[200, 200]]])
  expect(graphic.getShape()!.getTransform()).toBeNull()
})

it('deactivating the toolbar during a drag ends the drag at that position', async () => {
  const { map, toolbar, log, pixels, mouse } = await edit(MOVE, point([100, 100]))
  await mouse.move([100, 100])
  await mouse.press()
  await mouse.move([150, 150])
  toolbar.deactivate()
  await mouse.move([180, 180])
  await mouse.release()
  expect(pixels()).toEqual([[[150, 150]]])
  expect(log.slice(-2)).toEqual(['graphic-move-stop', 'deactivate'])
  expect(map.isKeyboardNavigation).toBe(true)
})
