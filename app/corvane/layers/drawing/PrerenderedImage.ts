import cropToAreas, { cropFrame, type DrawnArea, findDrawnRectangle } from './cropToAreas'
import type DrawnShape from './DrawnShape'
import { type Frame, findWorldOffsets, isSame, type Rectangle } from './Frame'
import paintShapes from './paintShapes'
import Surface from './Surface'

/** The largest number of pixels in an image. Each takes four bytes. */
const maxPixels = 8e6
/** While the map moves, a new image is started when the current one covers less than this many times the map's size. */
const minCoverage = 1.2
/** Milliseconds of each frame that drawing may take. A moving map needs most of them itself. */
const frameBudgets = { moving: 6, resting: 16 }
/** Pixels around a small image in which its shapes can grow or move. */
const margin = 50
/** If more areas than this change, a new image is faster than repairing the current one. */
const maxRepairs = 10
/** The most coordinates that are redrawn at once to repair an image. */
const maxRepairedCoordinates = 5000

/**
 * A canvas that is no longer shown. It's reused, because allocating memory for another takes longer than drawing on it.
 */
let spareSurface: Surface | null = null

interface Rendering {
  surface: Surface
  /** The drawing in progress; null if the image is finished. */
  task: Generator<void> | null
  /** Areas with changes that the image doesn't show yet; null if there are too many to repair. */
  changedAreas: Set<DrawnArea> | null
  /** Whether only a new image will show all changes. */
  isStale: boolean
}

/**
 * An image of many shapes, twice as wide and high as the map, that moves with it. The next image is drawn for the view
 * that the map is moving to, a little in each frame, and replaces the current one when it is finished. If only a few
 * shapes change, the image is repaired at once.
 */
export default class PrerenderedImage {
  #current: Rendering | null = null
  #next: Rendering | null = null
  #isMoving = false
  #timer = 0

  /** `prepareShape` determines a shape's look, and returns whether the shape belongs in the image. */
  constructor(
    private parent: HTMLElement,
    private getShapes: () => ReadonlySet<DrawnShape>,
    private prepareShape: (shape: DrawnShape) => boolean,
    private onDone: () => void,
  ) {}

  /** Whether an image is being drawn. */
  get isBusy(): boolean {
    return !!this.#next?.task
  }

  /** Whether the image lacks changes that only the next one will show. */
  get isOutdated(): boolean {
    return !!this.#current?.isStale
  }

  /** Marks everything as changed. */
  expire(): void {
    for (const rendering of this.#renderings) {
      rendering.isStale = true
      rendering.changedAreas = null
    }
  }

  /** Marks an area as changed. */
  invalidate(area: DrawnArea): void {
    for (const rendering of this.#renderings) {
      rendering.changedAreas?.add(area)
      if (!rendering.changedAreas || rendering.changedAreas.size <= maxRepairs) continue
      rendering.isStale = true
      rendering.changedAreas = null
    }
  }

  release(): void {
    if (!this.#current && !this.#next) return
    cancelAnimationFrame(this.#timer)
    for (const { surface } of this.#renderings) {
      surface.canvas.remove()
      surface.release()
    }
    this.#current = this.#next = null
    spareSurface?.release()
    spareSurface = null
  }

  /** Positions the image for a frame, and starts a new one if `target` needs it. Returns false until there is one. */
  show(frame: Frame, target: Frame, isMoving: boolean): boolean {
    this.#isMoving = isMoving
    const next = this.#next
    if (
      next &&
      !next.task &&
      (!isMoving || next.surface.covers(frame) || !this.#current?.surface.covers(frame))
    )
      this.#replaceCurrent(next)
    if (this.#current) this.#repair(this.#current)
    if (!this.#isGoodEnough(target)) this.#startNext(enlarge(target))
    this.#current?.surface.alignWith(frame)
    return !!this.#current
  }

  get #renderings(): Rendering[] {
    return [this.#current, this.#next].filter((rendering) => !!rendering)
  }

  /** Whether the newest image, even if unfinished, is good enough for `target`. */
  #isGoodEnough(target: Frame): boolean {
    const rendering = this.#next ?? this.#current
    if (!rendering) return false
    const { surface, task, isStale } = rendering
    const drawnFrame = surface.drawnFrame!
    const isSharp = drawnFrame.resolution === target.resolution && drawnFrame.ratio === target.ratio
    // Finish an image in progress first: with frequent changes, there would never be a finished one otherwise.
    if (task) return this.#isMoving || isSharp
    if (isStale) return false
    if (isSame(drawnFrame, enlarge(target))) return true
    const requiredFrame = {
      ...target,
      width: minCoverage * target.width,
      height: minCoverage * target.height,
    }
    return this.#isMoving && isSharp && surface.covers(requiredFrame)
  }

  #startNext(frame: Frame): void {
    this.#next?.task?.return(undefined)
    const surface = this.#next?.surface ?? spareSurface ?? new Surface(true)
    if (surface === spareSurface) spareSurface = null
    surface.drawnFrame = frame
    this.#next = { surface, task: this.#paint(surface, frame), changedAreas: new Set(), isStale: false }
    cancelAnimationFrame(this.#timer)
    this.#timer = requestAnimationFrame(() => this.#drawMore())
  }

  *#paint(surface: Surface, frame: Frame): Generator<void> {
    const visibleShapes: DrawnShape[] = []
    const bounds = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity, reach: 0 }
    let count = 0
    for (const shape of this.getShapes()) {
      if (++count % 500 === 0) yield
      if (!this.prepareShape(shape) || !shape.isIn(frame)) continue
      visibleShapes.push(shape)
      bounds.xmin = Math.min(bounds.xmin, shape.xmin)
      bounds.ymin = Math.min(bounds.ymin, shape.ymin)
      bounds.xmax = Math.max(bounds.xmax, shape.xmax)
      bounds.ymax = Math.max(bounds.ymax, shape.ymax)
      bounds.reach = Math.max(bounds.reach, shape.reachIn(frame))
    }
    const cropped = cropToAreas([{ ...bounds, reachIn: () => bounds.reach + margin }], frame)
    // A canvas that keeps its size is ready sooner, so use a smaller one only if it saves a lot.
    const part = 8 * cropped.width * cropped.height > frame.width * frame.height ? frame : cropped
    surface.reset(frame, part)
    const { width, height } = surface.canvas
    if (width && height)
      yield* paintShapes(surface.context, part, visibleShapes, { x: 0, y: 0, width, height })
  }

  #drawMore(): void {
    const next = this.#next!
    const deadline = performance.now() + (this.#isMoving ? frameBudgets.moving : frameBudgets.resting)
    let isDone = false
    while (!isDone && performance.now() < deadline) {
      try {
        isDone = !!next.task!.next().done
      } catch (error) {
        // Show what has been drawn so far, rather than an image that never finishes.
        isDone = true
        console.error('Some graphics could not be drawn.', error)
      }
      next.surface.flush()
    }
    if (isDone) {
      next.task = null
      this.onDone()
    } else this.#timer = requestAnimationFrame(() => this.#drawMore())
  }

  #replaceCurrent(next: Rendering): void {
    this.parent.prepend(next.surface.canvas)
    if (this.#current) {
      spareSurface?.release()
      spareSurface = this.#current.surface
      spareSurface.canvas.remove()
    }
    this.#current = next
    this.#next = null
  }

  /** Redraws the areas that have changed, unless that would take too long. */
  #repair(rendering: Rendering): void {
    const { surface, changedAreas } = rendering
    rendering.changedAreas = new Set()
    if (!changedAreas?.size) return
    const frame = surface.drawnFrame!
    const rectangles = new Map<string, Rectangle>()
    for (const area of changedAreas) {
      // Update the shape's look first, because it determines how far the shape reaches.
      if ('look' in area) this.prepareShape(area as DrawnShape)
      const rectangle = findDrawnRectangle([area], frame)
      if (rectangle.width && rectangle.height) rectangles.set(Object.values(rectangle).join(), rectangle)
    }
    const repairs = [...rectangles.values()].map((rectangle) => ({
      rectangle,
      part: cropFrame(frame, rectangle),
      shapes: [] as DrawnShape[],
    }))
    let coordinateCount = 0
    for (const shape of this.getShapes())
      for (const { part, shapes } of repairs)
        if (
          shape.isIn(part) &&
          this.prepareShape(shape) &&
          findWorldOffsets(part, shape.xmin, shape.xmax, shape.reachIn(part)).length
        ) {
          shapes.push(shape)
          coordinateCount += shape.coordinateCount
        }
    const regions = repairs.map(({ rectangle }) => surface.regionOf(rectangle))
    if (coordinateCount > maxRepairedCoordinates || regions.includes(null)) {
      rendering.isStale = true
      return
    }
    for (const [index, { shapes }] of repairs.entries())
      for (const _ of paintShapes(surface.context, surface.part!, shapes, regions[index]!));
  }
}

/** Up to twice as wide and high, as far as memory allows. */
function enlarge(frame: Frame): Frame {
  const pixels = frame.width * frame.height * frame.ratio ** 2
  const factor = Math.max(1, Math.min(2, Math.sqrt(maxPixels / pixels)))
  // Whole pixels on every side keep the image sharp.
  const enlargeSide = (length: number) => length + 2 * Math.round((length * (factor - 1)) / 2)
  return { ...frame, width: enlargeSide(frame.width), height: enlargeSide(frame.height) }
}
