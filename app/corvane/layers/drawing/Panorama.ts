import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, isSame, type Rectangle } from './Frame'
import paintShapes from './paintShapes'
import partAround, { partOf, roomAround, type Spot } from './partAround'
import Sheet from './Sheet'

/** The largest number of pixels in an image. Each takes four bytes. */
const largest = 8e6
/** While the map moves, a new image is started when the current one covers less than this many times the map's size. */
const foresight = 1.2
/** Milliseconds of each frame that drawing may take. A moving map needs most of them itself. */
const shares = { moving: 6, resting: 16 }
/** Pixels around a small image in which its shapes can grow or move. */
const leeway = 50
/** If more areas than this change, a new image is faster than repairing the current one. */
const mendable = 10
/** The most coordinates that are redrawn at once to repair an image. */
const patch = 5000

/**
 * A canvas that is no longer shown. It's reused, because allocating memory for another takes longer than drawing on it.
 */
let spare: Sheet | null = null

interface Picture {
  sheet: Sheet
  /** The drawing in progress; null if the image is finished. */
  work: Generator<void> | null
  /** Areas with changes that the image doesn't show yet; null if there are too many to repair. */
  spots: Set<Spot> | null
  /** Whether only a new image will show all changes. */
  isStale: boolean
}

/**
 * An image of many shapes, twice as wide and high as the map, that moves with it. The next image is drawn for the view
 * that the map is moving to, a little in each frame, and replaces the current one when it is finished. If only a few
 * shapes change, the image is repaired at once.
 */
export default class Panorama {
  #shown: Picture | null = null
  #next: Picture | null = null
  #isMoving = false
  #timer = 0

  /** `isIn` returns whether a shape belongs in the image, and determines its look. */
  constructor(
    private parent: HTMLElement,
    private shapes: () => ReadonlySet<DrawnShape>,
    private isIn: (shape: DrawnShape) => boolean,
    private whenDone: () => void,
  ) {}

  /** Whether an image is being drawn. */
  get isBusy(): boolean {
    return !!this.#next?.work
  }

  /** Whether the image lacks changes that only the next one will show. */
  get isBehind(): boolean {
    return !!this.#shown?.isStale
  }

  /** Marks everything as changed. */
  expire(): void {
    for (const picture of this.#pictures) {
      picture.isStale = true
      picture.spots = null
    }
  }

  /** Marks an area as changed. */
  touch(spot: Spot): void {
    for (const picture of this.#pictures) {
      picture.spots?.add(spot)
      if (!picture.spots || picture.spots.size <= mendable) continue
      picture.isStale = true
      picture.spots = null
    }
  }

  release(): void {
    if (!this.#shown && !this.#next) return
    cancelAnimationFrame(this.#timer)
    for (const { sheet } of this.#pictures) {
      sheet.canvas.remove()
      sheet.release()
    }
    this.#shown = this.#next = null
    spare?.release()
    spare = null
  }

  /** Positions the image for a frame, and starts a new one if `goal` needs it. Returns false until there is one. */
  show(frame: Frame, goal: Frame, isMoving: boolean): boolean {
    this.#isMoving = isMoving
    const next = this.#next
    if (next && !next.work && (!isMoving || next.sheet.covers(frame) || !this.#shown?.sheet.covers(frame)))
      this.#exchange(next)
    if (this.#shown) this.#mend(this.#shown)
    if (!this.#serves(goal)) this.#begin(widened(goal))
    this.#shown?.sheet.place(frame)
    return !!this.#shown
  }

  get #pictures(): Picture[] {
    return [this.#shown, this.#next].filter((picture) => !!picture)
  }

  /** Whether the newest image, even if unfinished, is good enough for `goal`. */
  #serves(goal: Frame): boolean {
    const picture = this.#next ?? this.#shown
    if (!picture) return false
    const { sheet, work, isStale } = picture
    const drawn = sheet.drawn!
    const isSharp = drawn.resolution === goal.resolution && drawn.ratio === goal.ratio
    // Finish an image in progress first: with frequent changes, there would never be a finished one otherwise.
    if (work) return this.#isMoving || isSharp
    if (isStale) return false
    if (isSame(drawn, widened(goal))) return true
    const room = { ...goal, width: foresight * goal.width, height: foresight * goal.height }
    return this.#isMoving && isSharp && sheet.covers(room)
  }

  #begin(frame: Frame): void {
    this.#next?.work?.return(undefined)
    const sheet = this.#next?.sheet ?? spare ?? new Sheet(true)
    if (sheet === spare) spare = null
    sheet.drawn = frame
    this.#next = { sheet, work: this.#paint(sheet, frame), spots: new Set(), isStale: false }
    cancelAnimationFrame(this.#timer)
    this.#timer = requestAnimationFrame(() => this.#goOn())
  }

  *#paint(sheet: Sheet, frame: Frame): Generator<void> {
    const shown: DrawnShape[] = []
    const all = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity, reach: 0 }
    let count = 0
    for (const shape of this.shapes()) {
      if (++count % 500 === 0) yield
      if (!this.isIn(shape) || !shape.isIn(frame)) continue
      shown.push(shape)
      all.xmin = Math.min(all.xmin, shape.xmin)
      all.ymin = Math.min(all.ymin, shape.ymin)
      all.xmax = Math.max(all.xmax, shape.xmax)
      all.ymax = Math.max(all.ymax, shape.ymax)
      all.reach = Math.max(all.reach, shape.reachIn(frame))
    }
    const tight = partAround([{ ...all, reachIn: () => all.reach + leeway }], frame)
    // A canvas that keeps its size is ready sooner, so use a smaller one only if it saves a lot.
    const part = 8 * tight.width * tight.height > frame.width * frame.height ? frame : tight
    sheet.begin(frame, part)
    const { width, height } = sheet.canvas
    if (width && height) yield* paintShapes(sheet.context, part, shown, { x: 0, y: 0, width, height })
  }

  #goOn(): void {
    const next = this.#next!
    const end = performance.now() + (this.#isMoving ? shares.moving : shares.resting)
    let isDone = false
    while (!isDone && performance.now() < end) {
      try {
        isDone = !!next.work!.next().done
      } catch (error) {
        // Show what has been drawn so far, rather than an image that never finishes.
        isDone = true
        console.error('Some graphics could not be drawn.', error)
      }
      next.sheet.flush()
    }
    if (isDone) {
      next.work = null
      this.whenDone()
    } else this.#timer = requestAnimationFrame(() => this.#goOn())
  }

  #exchange(next: Picture): void {
    this.parent.prepend(next.sheet.canvas)
    if (this.#shown) {
      spare?.release()
      spare = this.#shown.sheet
      spare.canvas.remove()
    }
    this.#shown = next
    this.#next = null
  }

  /** Redraws the areas that have changed, unless that would take too long. */
  #mend(picture: Picture): void {
    const { sheet, spots } = picture
    picture.spots = new Set()
    if (!spots?.size) return
    const frame = sheet.drawn!
    const rooms = new Map<string, Rectangle>()
    for (const spot of spots) {
      // Update the shape's look first, because it determines how far the shape reaches.
      if ('look' in spot) this.isIn(spot as DrawnShape)
      const room = roomAround([spot], frame)
      if (room.width && room.height) rooms.set(Object.values(room).join(), room)
    }
    const patches = [...rooms.values()].map((room) => ({
      room,
      part: partOf(frame, room),
      shapes: [] as DrawnShape[],
    }))
    let size = 0
    for (const shape of this.shapes())
      for (const { part, shapes } of patches)
        if (
          shape.isIn(part) &&
          this.isIn(shape) &&
          copiesIn(part, shape.xmin, shape.xmax, shape.reachIn(part)).length
        ) {
          shapes.push(shape)
          size += shape.size
        }
    const regions = patches.map(({ room }) => sheet.regionOf(room))
    if (size > patch || regions.includes(null)) {
      picture.isStale = true
      return
    }
    for (const [index, { shapes }] of patches.entries())
      for (const _ of paintShapes(sheet.context, sheet.part!, shapes, regions[index]!));
  }
}

/** Up to twice as wide and high, as far as memory allows. */
function widened(frame: Frame): Frame {
  const pixels = frame.width * frame.height * frame.ratio ** 2
  const factor = Math.max(1, Math.min(2, Math.sqrt(largest / pixels)))
  // Whole pixels on every side keep the image sharp.
  const more = (length: number) => length + 2 * Math.round((length * (factor - 1)) / 2)
  return { ...frame, width: more(frame.width), height: more(frame.height) }
}
