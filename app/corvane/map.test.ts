import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from './geometry/Extent'
import Point from './geometry/Point'
import Polyline from './geometry/Polyline'
import Rect from './geometry/Rect'
import Graphic from './graphic'
import TiledMapServiceLayer from './layers/TiledMapServiceLayer'
import { webMercatorTiles, webMercatorWorld } from './layers/webMercatorTiles'
import CorvaneMap, { type MapOptions, type MapPointerEvent } from './map'
import goTo from './map/goTo'
import SpatialReference from './SpatialReference'
import SimpleMarkerSymbol from './symbols/SimpleMarkerSymbol'

/** Tiles without a service. Each one shows its level, row, and column. */
class NamedTiles extends TiledMapServiceLayer {
  readonly declaredClass = 'test.NamedTiles'

  constructor(id: string) {
    super(null, { id })
    this.spatialReference = new SpatialReference(102100)
    this.initialExtent = webMercatorWorld()
    this.tileInfo = webMercatorTiles(0, 12)
    this.finishLoad()
  }

  getTileUrl(level: number, row: number, column: number): string {
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><text y="40">${level}/${row}/${column}</text></svg>`
    return `data:image/svg+xml,${encodeURIComponent(svg)}`
  }
}

let map: CorvaneMap
const maps: CorvaneMap[] = []

beforeAll(() => {
  document.body.style.margin = '0'
})
afterEach(() => {
  for (const created of maps.splice(0)) {
    created.destroy()
    created.container.remove()
  }
})

function makeMap(options: MapOptions = {}): CorvaneMap {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3, ...options })
  maps.push(map)
  map.addLayer(new NamedTiles('base'))
  return map
}

const surface = () => map.root.querySelector<HTMLElement>('.corvane-map-surface')!

const eventTypes = [
  ...['pan-start', 'pan', 'pan-end', 'zoom-start', 'zoom', 'zoom-end', 'extent-change'],
  ...['mouse-down', 'mouse-up', 'click', 'dbl-click', 'mouse-drag-start', 'mouse-drag', 'mouse-drag-end'],
] as const

/** Records the map's events in order. Repeated events are recorded once. */
function record(...types: string[]): string[] {
  const log: string[] = []
  for (const type of types.length ? types : eventTypes)
    map.on(type as 'pan', () => log.at(-1) !== type && log.push(type))
  return log
}

const awaitExtentChange = () =>
  new Promise<void>((resolve) => map.once('extent-change', () => setTimeout(resolve)))

it('starts with the view from its options, and converts pixels', () => {
  makeMap({ center: [10, 50], zoom: 4 })
  expect(map.loaded).toBe(true)
  expect(map.getLevel()).toBe(4)
  const { x, y } = map.toScreen(map.toMap({ x: 100, y: 77 }))
  expect([x, y]).toEqual([100, 77])
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(10)
  expect(map.extent.getCenter().getLatitude()).toBeCloseTo(50)
})

it('fires the events of a pan in order, and resolves after "extent-change"', async () => {
  makeMap()
  const log = record()
  const before = map.extent
  let change: unknown
  map.on('extent-change', ({ extent, delta, levelChange, lod }) => {
    change = { isCurrent: extent === map.extent, delta, levelChange, level: lod?.level }
  })
  await map.centerAt(new Point(5, 0))
  expect(log).toEqual(['pan-start', 'pan', 'pan-end', 'extent-change'])
  expect(map.extent).not.toBe(before)
  const delta = { x: expect.closeTo(-28.4, 1), y: expect.closeTo(0) }
  expect(change).toEqual({ isCurrent: true, delta, levelChange: false, level: 3 })
})

it('moving to the current view resolves without an event, and keeps the same extent object', async () => {
  makeMap()
  const log = record()
  const { extent } = map
  await Promise.all([map.setExtent(extent), map.setExtent(extent, true), map.setLevel(3)])
  expect(log).toEqual([])
  expect(map.extent).toBe(extent)
})

it('returns to its home view after starting with another one, and can show all of it beside a panel', async () => {
  makeMap({ center: [10, 50], zoom: 1, firstView: { center: [-90, 35], zoom: 5 } })
  const currentView = () => [map.extent.getCenter().getLongitude(), map.getLevel()].map(Math.round)
  expect(currentView()).toEqual([-90, 5])
  const home = map._initialExtent!
  await map.setExtent(home)
  expect(currentView()).toEqual([10, 1])
  // The home view reaches beyond the world.
  expect(map.extent.ymin).toBeCloseTo(home.ymin, 3)

  const center = home.getCenter()
  map.measureCover = () => ({ left: 0, top: 0, right: 0, bottom: 150 })
  await map.setExtent(home, false, true)
  expect([map.toScreen(center).y, map.isAt(home, false, true)]).toEqual([75, true])
})

it('centers a location in the part of the map that no panel covers', async () => {
  makeMap()
  map.measureCover = () => ({ left: 0, top: 0, right: 0, bottom: 150 })
  const point = new Point(5, 10)
  await map.centerAt(point)
  expect(map.toScreen(point)).toMatchObject({ x: 200, y: 75 })
  await map.zoomBy(1)
  expect(map.toScreen(point)).toMatchObject({ x: 200, y: 75 })

  const visible = map.visibleExtent
  expect(map.toScreen(new Point(visible.xmin, visible.ymin, map.spatialReference))).toMatchObject({
    x: 0,
    y: 150,
  })
  const { extent } = map
  await map.setExtent(visible, true)
  expect(map.extent).toBe(extent)
  await map.setExtent(extent, true)
  expect(map.getLevel()).toBe(3)

  // Small panels only count if they would cover the point.
  const noCover = { left: 0, top: 0, right: 0, bottom: 0 }
  map.measureCover = (box) => (box && box.left < 220 ? { ...noCover, left: 220 } : noCover)
  await map.centerAt(point)
  expect(map.toScreen(point)).toMatchObject({ x: 310, y: 150 })
  // `centeredPoint` is that point until the map moves.
  expect(map.toScreen(map.centeredPoint!)).toMatchObject({ x: 310, y: 150 })
  await map.panBy(0.1, 0)
  expect(map.centeredPoint).toBeNull()
})

it('shifts to keep its center visible when a large panel opens, and returns when it closes', async () => {
  makeMap()
  const { extent } = map
  const center = extent.getCenter()
  const covers = { left: 0, top: 0, right: 0, bottom: 150 }
  map.measureCover = () => ({ ...covers })
  map.coverChanged()
  await expect.poll(() => map.toScreen(center).y).toBe(75)
  await map.setScale(map.getScale() / 8)
  expect(map.toScreen(center)).toMatchObject({ x: 200, y: 75 })
  await map.setLevel(3)
  covers.bottom = 0
  map.coverChanged()
  await expect.poll(() => map.toScreen(center).y).toBe(150)
  // A narrow panel doesn't move the map.
  covers.right = 100
  map.coverChanged()
  expect(map.toScreen(center).x).toBe(200)
})

it('always shifts from the view that the user set, and returns to it in the end', async () => {
  makeMap()
  const container = map.container
  const covers = { left: 0, top: 0, right: 60, bottom: 0 }
  map.measureCover = () => ({ ...covers })
  // The map may be moved before `coverChanged` reports a new panel.
  const point = new Point(5, 10)
  await map.centerAt(point)
  const [{ extent }, getPixel] = [map, () => map.toScreen(point)]
  expect(getPixel()).toMatchObject({ x: 170, y: 150 })
  map.coverChanged()
  const resizeTo = (height: number) => {
    container.style.height = `${height}px`
    map.resize()
  }
  resizeTo(200)
  expect(getPixel()).toMatchObject({ x: 170, y: 100 })
  covers.bottom = 100
  map.coverChanged()
  await expect.poll(getPixel).toMatchObject({ x: 170, y: 50 })
  covers.bottom = covers.right = 0
  map.coverChanged()
  await expect.poll(getPixel).toMatchObject({ x: 170, y: 100 })
  resizeTo(300)
  expect(map.extent).toEqual(extent)
})

it('goes to locations and features in any coordinate system', async () => {
  makeMap()
  const [paris, berlin] = [new Point(2.35, 48.86), new Graphic(new Point(1_489_199, 6_894_701, 102100))]
  await goTo(map, paris!, { scale: 1_000_000 })
  expect(map.getScale()).toBeLessThan(1_500_000)
  expect(map.toScreen(paris!)).toMatchObject({ x: 200, y: 150 })
  await goTo(map, [paris!, berlin!])
  for (const point of [paris, berlin!.geometry as Point]) {
    expect(map.toScreen(point!).x).toBeGreaterThan(0)
    expect(map.toScreen(point!).x).toBeLessThan(400)
  }
  // Fiji and Samoa are neighbors on opposite sides of the date line.
  await goTo(map, [new Point(178, -18), new Point(-172, -14), new Point(-176, -15)])
  expect(map.extent.getWidth()).toBeLessThan(4_000_000)
  await goTo(map, [paris!])
  const west = [
    [178, -18],
    [180, -17],
  ]
  const east = [
    [-180, -17],
    [-172, -14],
  ]
  await goTo(map, new Polyline({ paths: [west, east], spatialReference: { wkid: 4326 } }))
  expect(map.extent.getWidth()).toBeLessThan(4_000_000)
  // If an extent from a portal crosses the date line, its east end is west of its west end.
  await goTo(map, [paris!])
  await map.setExtent(new Extent(177, -20, -177, -15, 4326), true)
  expect(map.extent.getWidth()).toBeLessThan(4_000_000)
  expect(Math.abs(map.extent.getCenter().getLongitude())).toBeCloseTo(180)
  const { extent } = map
  await goTo(map, [])
  expect(map.extent).toBe(extent)
})

it('rejects points without coordinates, and unknown levels', async () => {
  makeMap({ firstView: { center: new Point(Number.NaN, 0) } })
  await expect(map.centerAt(new Point(Number.NaN, 0))).rejects.toThrow()
  await expect(map.setLevel(99)).rejects.toThrow('99')
  expect(map.getLevel()).toBe(3)
  expect(map.extent.getCenter().x).toBeCloseTo(0)
})

it('shows an extent at the nearest level, or with `fit` at one that shows all of it', async () => {
  makeMap()
  const extent = map.extent.expand(1.2)
  await map.setExtent(extent)
  expect(map.getLevel()).toBe(3)
  await map.setExtent(extent, true)
  expect(map.getLevel()).toBe(2)
  expect(map.extent.contains(extent)).toBe(true)
})

it('zooms two levels on two quick steps, and combines a new scale with a new center', async () => {
  makeMap()
  const log = record()
  await Promise.all([map._extentUtil({ numLevels: 1 }), map._extentUtil({ numLevels: 1 })])
  expect(map.getLevel()).toBe(5)
  expect(log).toEqual(['zoom-start', 'zoom', 'zoom-end', 'extent-change'])
  void map.setScale(map.getScale() / 4)
  await map.centerAt(new Point(12, 41))
  expect(map.getLevel()).toBe(7)
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(12)
})

it('takes the short way across the date line, and returns to normal coordinates', async () => {
  makeMap({ center: [178, 0] })
  let deltaX = 0
  map.on('extent-change', ({ delta }) => (deltaX = delta!.x))
  await map.centerAt(new Point(-178, 0))
  expect(deltaX).toBeCloseTo((-4 / 360) * map._getFrameWidth(), 0)
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(-178)
})

it('lets a listener of "extent-change" move the map again', async () => {
  makeMap()
  const levels: (number | undefined)[] = []
  map.on('extent-change', ({ lod }) => levels.push(lod?.level))
  map.once('extent-change', () => void map.setLevel(6))
  await map.setLevel(4)
  await awaitExtentChange()
  expect(levels).toEqual([4, 6])
})

it('pans during a drag, fires the events in order, and fires no click', async () => {
  makeMap()
  const log = record()
  const grabbedPoint = map.toMap({ x: 100, y: 100 })
  const moved = awaitExtentChange()
  await userEvent.dragAndDrop(surface(), surface(), {
    sourcePosition: { x: 100, y: 100 },
    targetPosition: { x: 160, y: 130 },
    steps: 6,
  })
  await moved
  expect(log.slice(0, 4)).toEqual(['mouse-down', 'mouse-drag-start', 'pan-start', 'pan'])
  expect(log.filter((type) => !type.startsWith('mouse') && type !== 'pan')).toEqual([
    ...['pan-start', 'pan-end', 'extent-change'],
  ])
  expect(log).not.toContain('click')
  const { x, y } = map.toScreen(grabbedPoint)
  expect(x).toBeGreaterThanOrEqual(160)
  expect(y).toBeGreaterThanOrEqual(130)
})

it('zooms to the box drawn by dragging with Shift, unless this is turned off', async () => {
  makeMap()
  const corner = map.toMap({ x: 100, y: 100 })
  const drag = async () => {
    await userEvent.keyboard('{Shift>}')
    await userEvent.dragAndDrop(surface(), surface(), {
      sourcePosition: { x: 100, y: 100 },
      targetPosition: { x: 190, y: 160 },
    })
    await userEvent.keyboard('{/Shift}')
  }
  const zoomed = awaitExtentChange()
  await drag()
  await zoomed
  expect(map.getLevel()).toBe(5)
  expect(map.extent.contains(corner)).toBe(true)
  expect(map.root.querySelector('.corvane-rubber-band')).toBeNull()

  map.disableRubberBandZoom()
  map.disablePan()
  const { extent } = map
  await drag()
  expect(map.extent).toBe(extent)
})

it('does not pan if a listener handles the drag itself', async () => {
  makeMap()
  const { extent } = map
  map.on('mouse-drag-start', (event) => event.preventDefault())
  const log = record('pan-start', 'mouse-drag', 'mouse-drag-end')
  await userEvent.dragAndDrop(surface(), surface(), {
    sourcePosition: { x: 100, y: 100 },
    targetPosition: { x: 160, y: 130 },
  })
  expect(log).toEqual(['mouse-drag', 'mouse-drag-end'])
  expect(map.extent).toBe(extent)
})

it('tells clicks from double clicks, unless clicks are reported immediately', async () => {
  makeMap()
  const log = record('click', 'dbl-click', 'zoom-end')
  let event!: MapPointerEvent
  map.on('click', (click) => (event = click))
  await userEvent.click(surface(), { position: { x: 50, y: 60 } })
  expect(log).toEqual([])
  await expect.poll(() => log).toEqual(['click'])
  expect(event.screenPoint).toMatchObject({ x: expect.closeTo(50), y: expect.closeTo(60) })
  expect(map.toScreen(event.mapPoint).toJson()).toEqual({ x: 50, y: 60 })

  await userEvent.dblClick(surface(), { position: { x: 50, y: 60 } })
  await expect.poll(() => log).toEqual(['click', 'dbl-click', 'zoom-end'])
  expect(map.getLevel()).toBe(4)
  expect(map.toScreen(event.mapPoint).toJson()).toEqual({ x: 50, y: 60 })

  map.disableDoubleClickZoom()
  map.navigationManager.setImmediateClick(true)
  log.length = 0
  await userEvent.dblClick(surface(), { position: { x: 50, y: 60 } })
  expect(log).toEqual(['click', 'dbl-click'])
})

it('accepts slower double clicks if clicks are reported immediately', () => {
  makeMap()
  map.navigationManager.setImmediateClick(true)
  vi.spyOn(surface(), 'setPointerCapture').mockImplementation(() => {})
  let log: string[]
  map.on('click', () => log.push('click'))
  map.on('dbl-click', () => log.push('end'))
  let now = 0
  let types = ['pointerdown', 'pointerup']
  /** Clicks several times. Each click has a pause in milliseconds and a distance in pixels from the one before. */
  const playClicks = (...clicks: [pause: number, offset: number][]) => {
    log = []
    now += 1000
    let clientX = 50
    for (const [pause, offset] of clicks) {
      now += pause
      clientX += offset
      for (const type of types) {
        const event = new PointerEvent(type, { clientX, clientY: 60, pointerType: 'mouse' })
        Object.defineProperty(event, 'timeStamp', { value: now })
        if (type === 'click') map.navigationManager.click(event)
        else surface().dispatchEvent(event)
      }
    }
    return log.join(' ')
  }
  expect(playClicks([0, 0], [550, 2])).toBe('click click end')
  expect(playClicks([0, 0], [400, 5], [400, 5])).toBe('click click click')
  // A click sets the last corner. The first half of a double click there ends the drawing, and the second is ignored.
  const endDrawing = () => playClicks([0, 0], [400, 0], [200, 0], [700, 0])
  const onPress = vi.fn()
  map.on('mouse-down', onPress)
  expect(endDrawing()).toBe('click click end click')
  // The second half doesn't press the finished drawing, either.
  expect(onPress).toHaveBeenCalledTimes(3)
  // Clicks on an overlay work the same way.
  types = ['click']
  expect(endDrawing()).toBe('click click end click')
})

it('reports a click to the tool that was active when the user clicked', async () => {
  makeMap()
  const button = document.createElement('button')
  button.textContent = 'Next'
  document.body.append(button)
  const log: string[] = []
  let tool = 'first'
  button.onclick = () => (tool = 'second')
  map.on('click', ({ screenPoint }) => log.push(`${tool} ${Math.round(screenPoint.x)}`))
  const click = (element: Element, clientX: number, offset = 0) => {
    const event = { clientX, clientY: 60, pointerId: 1, bubbles: true }
    for (const type of ['pointerdown', 'pointermove', 'pointerup', 'click']) {
      element.dispatchEvent(new PointerEvent(type, event))
      event.clientX = clientX + offset
    }
  }
  const { left } = surface().getBoundingClientRect()
  const capture = vi.spyOn(surface(), 'setPointerCapture').mockImplementation(() => {})
  click(surface(), left + 50)
  click(surface(), left + 90)
  click(button, 5)
  // The first click closed a panel and so moved the map. The second half of the double click must not hit the map.
  click(button, left + 130)
  map.container.style.translate = '60px'
  click(surface(), left + 130)
  map.container.style.translate = ''
  // After closing something, the user may start a drag at the same point.
  map.on('mouse-drag-end', () => log.push('drag'))
  click(surface(), left + 130, 40)
  click(surface(), left + 90)
  await expect.poll(() => log).toEqual(['first 50', 'first 90', 'drag', 'second 90'])
  capture.mockRestore()
  button.remove()
})

it('delivers clicks from code like those of the user', () => {
  makeMap()
  const received: unknown[] = []
  map.on('click', (event) => received.push(event))
  const event = { mapPoint: new Point(0, 0) } as MapPointerEvent
  map.onClick(event)
  expect(received).toEqual([event])
})

it('zooms by whole levels around the pointer with the wheel, and pans with the arrow keys', async () => {
  makeMap()
  const point = map.toMap({ x: 200, y: 150 })
  // The map may stop between the two wheel events.
  const zoomed = new Promise((resolve) =>
    map.on('extent-change', () => map.getLevel() === 5 && setTimeout(resolve)),
  )
  await userEvent.wheel(surface(), { delta: { y: -100 }, times: 2 })
  await zoomed
  expect(map.toScreen(point).toJson()).toEqual({ x: 200, y: 150 })

  surface().focus()
  const startX = map.extent.getCenter().x
  const moved = awaitExtentChange()
  await userEvent.keyboard('{ArrowRight}')
  await moved
  expect(map.extent.getCenter().x).toBeGreaterThan(startX)
  map.disableKeyboardNavigation()
  const { extent } = map
  await userEvent.keyboard('-{ArrowRight}')
  expect(map.extent).toBe(extent)
})

it('zooms one level per notch of a wheel, and gently on a trackpad, however browsers report them', () => {
  makeMap()
  const zoomBy = vi.spyOn(map, 'zoomBy').mockResolvedValue()
  let now = 0
  const lines = { deltaMode: WheelEvent.DOM_DELTA_LINE }
  // On a zoomed page, all steps are smaller.
  vi.stubGlobal('devicePixelRatio', 1.1)
  const macDeltas = (...notches: number[]) => notches.map((notch) => (notch * 4.000244140625) / 1.1)
  /** A swipe starts slowly, reaches this many pixels per step, and then takes long to stop. */
  const swipe = (maxDelta: number) =>
    [0.05, 0.3, 0.7, ...Array.from({ length: 60 }, (_, i) => 0.95 ** i)].map((fraction) =>
      Math.ceil(fraction * maxDelta),
    )
  type WheelCase = [title: string, levels: number, pause: number, steps: number[], options?: WheelEventInit]
  const cases: WheelCase[] = [
    ...[120, 100, 80, 66.7, 53, 50].map((delta): WheelCase => [`${delta}`, 5, 30, Array(5).fill(delta)]),
    ['lines', 3, 30, [3, 3, 3], lines],
    ['single lines', 3, 100, [1, 1, 2], lines],
    ['notches that reach a busy page together', 4, 60, [66.7, 200.1, 66.7, 66.7]],
    ['notches, the first of which arrive together', 4, 60, [200, 100, 100, 100]],
    ['a notch reported in four steps', 1, 25, [30, 30, 30, 30]],
    ['a fraction of a notch', 0, 25, [15]],
    ['three notches reported in twelve steps each', 3, 8, Array(36).fill(8.3)],
    ['three notches reported in five steps each', 3, 20, Array(15).fill(21.7)],
    ['a wheel turned slowly on a Mac', 3, 150, macDeltas(1, 1, 2)],
    ['a wheel turned quickly on a Mac', 3, 20, macDeltas(1, 2, 5, 11, 27, 48, 50, 40, 20, 8)],
    ['a light touch on a trackpad', 0, 16, [1, 2, 4, 4, 2, 1, 1]],
    ['a horizontal swipe', 0, 16, [0.03, 0.4, 0.05]],
    ['a short swipe', 1, 16, swipe(9)],
    ['a swipe', 2, 16, swipe(25)],
    ['a swipe that starts quickly', 2, 16, [8, ...swipe(25)]],
    ['a swipe whose start reaches a busy page late', 2, 16, [87, ...swipe(25)]],
    ['a hard swipe', 4, 16, swipe(55)],
    ['a pinch', 2, 16, Array(26).fill(5), { ctrlKey: true }],
    ['a wheel turned back and forth', 1, 30, [100, 100, -100]],
    ['a swipe back and forth', 0, 16, [2, 15, 40, 55, 55, 40, -35, -55, -55, -55, -40]],
  ]
  const results = cases.map(([title, , pause, steps, options]) => {
    now += 1000
    zoomBy.mockClear()
    for (const step of steps) {
      const event = new WheelEvent('wheel', { deltaY: -step, ...options })
      Object.defineProperty(event, 'timeStamp', { value: (now += pause) })
      surface().dispatchEvent(event)
    }
    return [title, zoomBy.mock.calls.reduce((sum, [levels]) => sum + levels, 0)]
  })
  vi.unstubAllGlobals()
  expect(results).toEqual(cases.map(([title, levels]) => [title, levels]))
})

it('shows a layer at its last level, even if the server rounds the scale', async () => {
  makeMap({ zoom: 7 })
  const layer = new NamedTiles('upper')
  const { scale } = layer.tileInfo!.lods[7]!
  expect(map.getScale()).toBe(scale)
  layer.setScaleRange(scale * 0.999999, scale * 1.000001)
  map.addLayer(layer)
  expect(layer.suspended).toBe(false)
  await map.setLevel(8)
  expect(layer.suspended).toBe(true)
})

it('shows a layer even if its `onLoad` was replaced with another function', async () => {
  makeMap()
  const layer = new NamedTiles('late')
  layer.loaded = false
  const onLoad = vi.fn()
  layer.onLoad = onLoad
  const log = record('layer-add')
  map.addLayer(layer)
  ;(layer as unknown as { finishLoad(): void }).finishLoad()
  expect(onLoad).toHaveBeenCalledExactlyOnceWith(layer)
  expect([log, layer.suspended]).toEqual([['layer-add'], false])
})

it('shows all of a layer again if its clip was removed while it was hidden', async () => {
  makeMap()
  const layer = map.getLayer('base')!
  await expect.poll(() => layer.getNode()).toBeTruthy()
  const node = layer.getNode()!
  layer.setClip(new Rect(0, 0, 10, 10))
  expect(node.style.clipPath).toContain('polygon')
  layer.hide()
  await expect.poll(() => layer.getNode()).toBe(null)
  layer.setClip(null)
  layer.show()
  await expect.poll(() => layer.getNode()?.style.clipPath).toBe('')
})

it('keeps its center when its size changes', async () => {
  makeMap()
  const { x, y } = map.extent.getCenter()
  const log = record('resize', 'extent-change')
  map.container.style.width = '600px'
  await awaitExtentChange()
  expect(log).toEqual(['resize', 'extent-change'])
  expect(map.width).toBe(600)
  expect(map.extent.getCenter()).toMatchObject({ x: expect.closeTo(x), y: expect.closeTo(y) })
})

it('adapts its resolution when the page moves to another screen', () => {
  const mediaQuery = new EventTarget() as MediaQueryList
  const matchMedia = vi.spyOn(window, 'matchMedia').mockReturnValue(mediaQuery)
  makeMap()
  for (const ratio of [2, 1.5]) {
    vi.stubGlobal('devicePixelRatio', ratio)
    mediaQuery.dispatchEvent(new Event('change'))
    expect(map.engineMap.getPixelRatio()).toBe(ratio)
  }
  vi.unstubAllGlobals()
  matchMedia.mockRestore()
})

it('shows an extent that was set before the map had a size', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'display: none; width: 400px; height: 300px'
  document.body.append(container)
  const requested = new Extent(0, 0, 4_000_000, 3_000_000, 102100)
  map = new CorvaneMap(container, { extent: requested, fitExtent: true })
  maps.push(map)
  map.addLayer(new NamedTiles('base'))
  container.style.display = ''
  await awaitExtentChange()
  expect(map.extent.contains(requested)).toBe(true)
  expect(map.extent.getWidth()).toBeLessThan(2 * requested.getWidth())
})

it('uses the coordinate system of its lowest layer, whatever it is', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [9, 50], scale: 1_000_000 })
  maps.push(map)
  const layer = new NamedTiles('zone')
  layer.spatialReference = new SpatialReference(25832)
  layer.initialExtent = new Extent(300_000, 5_000_000, 900_000, 6_000_000, 25832)
  layer.tileInfo = null
  map.addLayer(layer)
  await expect.poll(() => map.loaded).toBe(true)
  // The x coordinate of the zone's central meridian is 500,000.
  expect(map.extent.getCenter()).toMatchObject({
    x: expect.closeTo(500_000, 0),
    y: expect.closeTo(5_538_631, -1),
  })
  expect(map.getScale()).toBeCloseTo(1_000_000)
  expect(map.getLevel()).toBe(-1)
  await map.setExtent(new Extent(8, 49, 10, 51, 4326), true)
  expect(map.extent.getCenter().x).toBeCloseTo(500_000, 0)
  expect(map._getFrameWidth()).toBe(-1)
  // Zooming out is limited even without levels.
  await map.setScale(1e12)
  expect(map.getScale()).toBeLessThan(1e10)
  // Graphics can be in any coordinate system.
  const point = new Point([9, 50])
  const graphic = map.graphics.add(new Graphic(point, new SimpleMarkerSymbol()))
  expect(map._graphicsAt(map.toScreen(point))).toEqual([graphic])
})

it('draws its layers in the order of `layerIds`', async () => {
  makeMap()
  const upper = map.addLayer(new NamedTiles('upper'))
  const lower = map.addLayer(new NamedTiles('lower'), 0)
  expect(map.layerIds).toEqual(['lower', 'base', 'upper'])
  const isAbove = (a: typeof upper, b: typeof upper) =>
    b.getNode()!.compareDocumentPosition(a.getNode()!) === Node.DOCUMENT_POSITION_FOLLOWING
  await expect.poll(() => upper.getNode() && lower.getNode() && isAbove(upper, lower)).toBe(true)
  map.reorderLayer(lower, 2)
  expect(map.layerIds).toEqual(['base', 'upper', 'lower'])
  await expect.poll(() => isAbove(lower, upper)).toBe(true)
})

it('cleans up when it is destroyed, and other maps keep working', async () => {
  makeMap()
  const first = map
  makeMap()
  const log = record('before-unload', 'unload', 'extent-change')
  const rejection = expect(map.setLevel(5)).rejects.toThrow()
  // Nothing handles this rejection, and nothing has to.
  void map.panBy(1, 0)
  map.destroy()
  map.destroy()
  await rejection
  expect(log).toEqual(['before-unload', 'unload'])
  expect(map.container.childElementCount).toBe(0)
  await first.setLevel(5)
  expect(first.getLevel()).toBe(5)
})
