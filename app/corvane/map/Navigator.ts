import type Extent from '../geometry/Extent'
import ScreenPoint from '../geometry/ScreenPoint'
import type { Delta } from './events'
import type Scales from './Scales'
import type { LevelOfDetail } from './Scales'
import {
  between,
  fixedPoint,
  isSameView,
  type Size,
  toExtent,
  type ViewState,
  zoomedAround,
} from './ViewState'
import type World from './World'

/** What the navigator needs from its map. */
export interface Stage {
  readonly size: Size
  scales: Scales
  readonly world: World
  /** Draws the map with a view; `moving` is true until the map comes to rest there. */
  draw(viewState: ViewState, moving: boolean): void
}

/** The map's hooks that report its moves. */
export interface MoveHooks {
  onPanStart(extent: Extent, startPoint: ScreenPoint): void
  onPan(extent: Extent, delta: Delta): void
  onPanEnd(extent: Extent, endPoint: ScreenPoint): void
  onZoomStart(extent: Extent, zoomFactor: number, anchor: ScreenPoint, level: number): void
  onZoom(extent: Extent, zoomFactor: number, anchor: ScreenPoint): void
  onZoomEnd(extent: Extent, zoomFactor: number, anchor: ScreenPoint, level: number): void
  onExtentChange(extent: Extent, delta: Delta | null, levelChange: boolean, lod: LevelOfDetail | null): void
}

interface Motion {
  kind: 'pan' | 'zoom'
  from: ViewState
  target: ViewState
  anchor: ScreenPoint
}

interface Waiting {
  resolve(): void
  reject(error: Error): void
}

/**
 * Makes all moves of a map, whether the user or code asks for them, so that they fire the same events in the same
 * order: "pan-start", "pan", "pan-end" or "zoom-start", "zoom", "zoom-end", and then "extent-change". While the map is
 * moving, `settled` is still the view before the move.
 */
export default class Navigator {
  settled: ViewState
  /** The extent of the `settled` view; the same object until that changes. */
  extent: Extent
  shown: ViewState
  #motion: Motion | null = null
  #waiting: Waiting[] = []
  #stopAnimation: (() => void) | null = null
  #telling = false
  #postponed: (() => void)[] = []

  constructor(
    private stage: Stage,
    private hooks: MoveHooks,
    start: ViewState,
  ) {
    this.settled = this.shown = this.#allowed(start)
    this.extent = this.#extentAt(this.settled)
    stage.draw(this.settled, false)
  }

  get moving(): boolean {
    return !!this.#motion
  }

  /** Where the map is heading, or where it is if it isn't moving. */
  get target(): ViewState {
    return this.#motion?.target ?? this.settled
  }

  /** Whether the map is already where `go` would take it, and isn't moving. */
  isAt(to: ViewState): boolean {
    return !this.#motion && this.isSame(to, this.settled)
  }

  /** Whether `go(to)` would end at `viewState`, in whichever copy of the world. */
  isSame(to: ViewState, viewState: ViewState): boolean {
    return isSameView(this.#world.nearest(this.#allowed(to), viewState), viewState)
  }

  /**
   * Resolves once the map has come to rest and fired its events; without a duration this happens before `go` returns.
   * If the map was redirected on the way, it is somewhere else then.
   */
  go(to: ViewState, duration = 0): Promise<void> {
    if (![to.x, to.y, to.resolution].every(Number.isFinite) || to.resolution <= 0)
      return rejected(new Error('The map can only be moved to a place with coordinates.'))
    const target = this.#world.nearest(this.#allowed(to), this.shown)
    if (!this.#telling && this.isAt(target)) return Promise.resolve()
    const arrival = new Promise<void>((resolve, reject) => {
      const start = () => {
        this.#waiting.push({ resolve, reject })
        this.#start(target, duration)
      }
      // If a listener moves the map again, notify all other listeners of this move first.
      if (this.#telling) this.#postponed.push(start)
      else start()
    })
    return optional(arrival)
  }

  /** Starts to follow the pointer or two fingers. */
  hold(kind: Motion['kind'], at: ScreenPoint): void {
    this.rest()
    this.#begin(kind, this.settled, at)
  }

  /** Pans with the pointer, which has moved by this many pixels since `hold`. */
  drag({ x, y }: Delta): void {
    const motion = this.#motion
    if (motion?.kind !== 'pan') return
    const { from } = motion
    motion.target = this.#world.hold({
      x: from.x - x * from.resolution,
      y: from.y + y * from.resolution,
      resolution: from.resolution,
    })
    this.#show(motion.target)
  }

  /** Zooms with two fingers: `factor` and `delta` are their change in distance and position since `hold`. */
  pinch(factor: number, delta: Delta): void {
    const motion = this.#motion
    if (motion?.kind !== 'zoom') return
    const { scales, size } = this.stage
    const { from, anchor } = motion
    const resolution = scales.hold(from.resolution / factor)
    const { x, y } = zoomedAround(from, size, anchor, resolution)
    motion.target = this.#world.hold({ x: x - delta.x * resolution, y: y + delta.y * resolution, resolution })
    this.#show(motion.target)
  }

  /** Ends `drag` or `pinch`. A pan glides on by `glide` pixels, and a pinch zooms to the nearest level. */
  release(at: ScreenPoint, glide: Delta | null, duration: number): void {
    const motion = this.#motion
    if (!motion) return
    const { shown } = this
    if (motion.kind === 'zoom') {
      const resolution = this.stage.scales.snap(shown.resolution)
      this.#start(this.#world.hold(zoomedAround(shown, this.stage.size, at, resolution)), duration)
    } else if (glide) {
      motion.anchor = at
      const { resolution } = shown
      this.#start(
        this.#world.hold({
          x: shown.x - glide.x * resolution,
          y: shown.y + glide.y * resolution,
          resolution,
        }),
        duration,
      )
    } else {
      motion.anchor = at
      this.#settle()
    }
  }

  /** Stops any move at once: a pan where it is, a zoom at the level it was heading for. */
  rest(): void {
    const motion = this.#motion
    if (!motion) return
    if (motion.kind === 'zoom') this.#show(this.#allowed(motion.target))
    this.#settle()
  }

  /** Adopts the map's new size, and a new view if one is given, without firing events for it. */
  refresh(viewState = this.settled): void {
    this.rest()
    this.settled = this.shown = this.#allowed(viewState)
    this.extent = this.#extentAt(this.settled)
    this.stage.draw(this.settled, false)
  }

  destroy(): void {
    this.#stopAnimation?.()
    this.#motion = null
    for (const { reject } of this.#waiting.splice(0)) reject(new Error('The map was destroyed.'))
  }

  get #world(): World {
    return this.stage.world
  }

  #allowed({ x, y, resolution }: ViewState): ViewState {
    return this.#world.hold({ x, y, resolution: this.stage.scales.snap(resolution) })
  }

  #start(target: ViewState, duration: number): void {
    const zooms = Math.abs(target.resolution / this.shown.resolution - 1) > 1e-7
    if (zooms && this.#motion?.kind === 'pan') this.#settle(true)
    if (!this.#motion) {
      const anchor = zooms
        ? fixedPoint(this.shown, target, this.stage.size)
        : new ScreenPoint(this.stage.size.width / 2, this.stage.size.height / 2)
      this.#begin(zooms ? 'zoom' : 'pan', target, anchor)
    }
    this.#motion!.target = target
    this.#stopAnimation?.()
    const from = this.shown
    if (duration <= 0 || document.hidden || !this.#isNear(from, target)) {
      this.#show(target)
      this.#settle()
      return
    }
    this.#stopAnimation = animate(duration, (part) => {
      this.#show(between(from, target, part))
      if (part >= 1) this.#settle()
    })
  }

  #begin(kind: Motion['kind'], target: ViewState, anchor: ScreenPoint): void {
    const { hooks, settled, extent } = this
    this.#motion = { kind, from: settled, target, anchor }
    if (kind === 'pan') hooks.onPanStart(extent, anchor)
    else hooks.onZoomStart(extent, settled.resolution / target.resolution, anchor, this.#levelOf(target))
  }

  #show(viewState: ViewState): void {
    const motion = this.#motion
    if (!motion) return
    this.shown = viewState
    this.stage.draw(viewState, true)
    const { from, kind, anchor } = motion
    const extent = this.#extentAt(viewState)
    if (kind === 'pan') this.hooks.onPan(extent, deltaOf(from, viewState))
    else this.hooks.onZoom(extent, from.resolution / viewState.resolution, anchor)
  }

  #settle(goesOn = false): void {
    const motion = this.#motion
    if (!motion) return
    this.#stopAnimation?.()
    this.#stopAnimation = null
    this.#motion = null
    const { hooks, shown } = this
    const { kind, from, anchor } = motion
    this.settled = this.shown = this.#world.normalize(shown)
    this.stage.draw(this.settled, false)
    const waiting = goesOn ? [] : this.#waiting.splice(0)
    const levelChange = Math.abs(this.settled.resolution / from.resolution - 1) > 1e-7
    const extent = (this.extent = this.#extentAt(this.settled))
    const lod = this.stage.scales.levelOf(this.settled.resolution)
    this.#telling = true
    if (kind === 'pan') hooks.onPanEnd(extent, anchor)
    else hooks.onZoomEnd(extent, from.resolution / this.settled.resolution, anchor, lod?.level ?? -1)
    hooks.onExtentChange(extent, levelChange ? null : deltaOf(from, shown), levelChange, lod)
    this.#telling = false
    for (const { resolve } of waiting) resolve()
    for (const start of this.#postponed.splice(0)) start()
  }

  #extentAt(viewState: ViewState): Extent {
    return toExtent(viewState, this.stage.size, this.#world.reference)
  }

  #levelOf(viewState: ViewState): number {
    return this.stage.scales.levelOf(viewState.resolution)?.level ?? -1
  }

  /** An animation over a long distance is hard to follow, and loads tiles that nobody looks at. */
  #isNear(from: ViewState, to: ViewState): boolean {
    const { width, height } = this.stage.size
    const coarser = Math.max(from.resolution, to.resolution)
    return Math.hypot(to.x - from.x, to.y - from.y) / coarser <= 2 * Math.max(width, height)
  }
}

function deltaOf(from: ViewState, to: ViewState): Delta {
  return { x: (from.x - to.x) / from.resolution, y: (to.y - from.y) / from.resolution }
}

/** Calls `step` once a frame with the eased progress. Hidden pages have no frames, so there it skips to the end. */
function animate(duration: number, step: (part: number) => void): () => void {
  const start = performance.now()
  const abort = new AbortController()
  const finish = () => {
    stop()
    step(1)
  }
  const run = (now: number) => {
    const time = Math.max(0, now - start) / duration
    if (time >= 1) finish()
    else {
      frame = requestAnimationFrame(run)
      step(1 - (1 - time) ** 3)
    }
  }
  const stop = () => {
    cancelAnimationFrame(frame)
    abort.abort()
  }
  let frame = requestAnimationFrame(run)
  document.addEventListener('visibilitychange', () => document.hidden && finish(), { signal: abort.signal })
  return stop
}

export function rejected(error: Error): Promise<never> {
  return optional(Promise.reject(error))
}

/** Avoids "unhandled rejection" errors: most callers just send the map somewhere and ignore the result. */
export function optional<T>(result: Promise<T>): Promise<T> {
  result.catch(() => {})
  return result
}
