import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, isSame, type Rectangle } from './Frame'
import paintShapes from './paintShapes'
import partAround, { partOf, roomAround, type Spot } from './partAround'
import Sheet from './Sheet'

/** Pixels of the largest picture; each takes four bytes. */
const largest = 8e6
/** A moving map gets a new picture when this many times its width or height would no longer be covered. */
const foresight = 1.2
/** Milliseconds of a frame that drawing may take. A moving map needs most of them itself. */
const shares = { moving: 6, resting: 16 }
/** Pixels around a small picture in which its shapes may grow or move. */
const leeway = 50
/** So many places are mended at once; where more change, a new picture is sooner there. */
const mendable = 10
/** Coordinates that are drawn at once to mend one. */
const patch = 5000

/** A canvas that isn't shown any more. To get memory for another takes longer than to draw on it. */
let spare: Sheet | null = null

interface Picture {
  sheet: Sheet
  /** What is still to be drawn, none on a finished picture. */
  work: Generator<void> | null
  /** Where something has changed that it doesn't show yet; null when that is too much to mend it. */
  spots: Set<Spot> | null
  /** Only a new picture will show all changes. */
  isStale: boolean
}

/**
 * The picture of many shapes: twice as wide and high as the map, it moves along with it. The next one is drawn a
 * little in each frame, for where the map is going, and takes its place when it is finished. A few shapes that
 * change are mended at once.
 */
export default class Panorama {
  #shown: Picture | null = null
  #next: Picture | null = null
  #isMoving = false
  #timer = 0

  /** `isIn` tells whether a shape belongs in the picture, and gives it its look. */
  constructor(
    private parent: HTMLElement,
    private shapes: () => ReadonlySet<DrawnShape>,
    private isIn: (shape: DrawnShape) => boolean,
    private whenDone: () => void,
  ) {}

  /** Whether a picture is being drawn. */
  get isBusy(): boolean {
    return !!this.#next?.work
  }

  /** Whether the picture lacks changes that the next one will show. */
  get isBehind(): boolean {
    return !!this.#shown?.isStale
  }

  /** All has to be drawn anew. */
  expire(): void {
    for (const picture of this.#pictures) {
      picture.isStale = true
      picture.spots = null
    }
  }

  /** Something has changed at a place. */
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

  /** Shows the picture in a frame of the map, and sees to it that there is one for its goal; false until the first. */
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

  /** Whether the newest picture is, or will be, what the goal needs. */
  #serves(goal: Frame): boolean {
    const picture = this.#next ?? this.#shown
    if (!picture) return false
    const { sheet, work, isStale } = picture
    const drawn = sheet.drawn!
    const isSharp = drawn.resolution === goal.resolution && drawn.ratio === goal.ratio
    // A picture under way is finished first: where much changes there would never be one otherwise.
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
    // A canvas that keeps its size is ready sooner.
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
        // What is drawn by now is better than a picture that never comes.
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

  /** Draws the places anew at which something has changed, if that is soon done. */
  #mend(picture: Picture): void {
    const { sheet, spots } = picture
    picture.spots = new Set()
    if (!spots?.size) return
    const frame = sheet.drawn!
    const rooms = new Map<string, Rectangle>()
    for (const spot of spots) {
      // A shape that got a new look reaches as far as that.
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

/** Twice as wide and high, as far as memory allows. */
function widened(frame: Frame): Frame {
  const pixels = frame.width * frame.height * frame.ratio ** 2
  const factor = Math.max(1, Math.min(2, Math.sqrt(largest / pixels)))
  // Whole pixels on every side keep the picture sharp.
  const more = (length: number) => length + 2 * Math.round((length * (factor - 1)) / 2)
  return { ...frame, width: more(frame.width), height: more(frame.height) }
}
