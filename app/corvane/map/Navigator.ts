import type Extent from '../geometry/Extent'
import ScreenPoint from '../geometry/ScreenPoint'
import type { Delta } from './events'
import type Scales from './Scales'
import type { LevelOfDetail } from './Scales'
import {
  fixedPoint,
  interpolate,
  isSameView,
  type Size,
  toExtent,
  type ViewState,
  zoomAround,
} from './ViewState'
import type World from './World'

/** What the navigator needs from its map. */
export interface Viewport {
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

interface PendingMove {
  resolve(): void
  reject(error: Error): void
}

/**
 * Makes all moves of a map, whether the user or code asks for them, so that they fire the same events in the same
 * order: "pan-start", "pan", "pan-end" or "zoom-start", "zoom", "zoom-end", and then "extent-change". While the map is
 * moving, `settledView` is still the view before the move.
 */
export default class Navigator {
  settledView: ViewState
  /** The extent of `settledView`; the same object until that changes. */
  extent: Extent
  currentView: ViewState
  #motion: Motion | null = null
  #pendingMoves: PendingMove[] = []
  #stopAnimation: (() => void) | null = null
  #isNotifying = false
  #postponedMoves: (() => void)[] = []

  constructor(
    private viewport: Viewport,
    private hooks: MoveHooks,
    initialView: ViewState,
  ) {
    this.settledView = this.currentView = this.#constrain(initialView)
    this.extent = this.#extentOf(this.settledView)
    viewport.draw(this.settledView, false)
  }

  get isMoving(): boolean {
    return !!this.#motion
  }

  /** Where the map is heading, or where it is if it isn't moving. */
  get target(): ViewState {
    return this.#motion?.target ?? this.settledView
  }

  /** Whether the map is already where `go` would take it, and isn't moving. */
  isAt(to: ViewState): boolean {
    return !this.#motion && this.isSame(to, this.settledView)
  }

  /** Whether `go(to)` would end at `viewState`, in whichever copy of the world. */
  isSame(to: ViewState, viewState: ViewState): boolean {
    return isSameView(this.#world.nearest(this.#constrain(to), viewState), viewState)
  }

  /**
   * Resolves once the map has come to rest and fired its events; without a duration this happens before `go` returns.
   * If the map was redirected on the way, it is somewhere else then.
   */
  go(to: ViewState, duration = 0): Promise<void> {
    if (![to.x, to.y, to.resolution].every(Number.isFinite) || to.resolution <= 0)
      return rejectWith(new Error('The map can only be moved to a location with coordinates.'))
    const target = this.#world.nearest(this.#constrain(to), this.currentView)
    if (!this.#isNotifying && this.isAt(target)) return Promise.resolve()
    const arrival = new Promise<void>((resolve, reject) => {
      const start = () => {
        this.#pendingMoves.push({ resolve, reject })
        this.#start(target, duration)
      }
      // If a listener moves the map again, notify all other listeners of this move first.
      if (this.#isNotifying) this.#postponedMoves.push(start)
      else start()
    })
    return markAsHandled(arrival)
  }

  /** Starts to follow the pointer or two fingers. */
  startGesture(kind: Motion['kind'], point: ScreenPoint): void {
    this.stop()
    this.#begin(kind, this.settledView, point)
  }

  /** Pans with the pointer, which has moved by this many pixels since `startGesture`. */
  drag({ x, y }: Delta): void {
    const motion = this.#motion
    if (motion?.kind !== 'pan') return
    const { from } = motion
    motion.target = this.#world.constrain({
      x: from.x - x * from.resolution,
      y: from.y + y * from.resolution,
      resolution: from.resolution,
    })
    this.#show(motion.target)
  }

  /** Zooms with two fingers: `factor` and `delta` are their change in distance and position since `startGesture`. */
  pinch(factor: number, delta: Delta): void {
    const motion = this.#motion
    if (motion?.kind !== 'zoom') return
    const { scales, size } = this.viewport
    const { from, anchor } = motion
    const resolution = scales.clamp(from.resolution / factor)
    const { x, y } = zoomAround(from, size, anchor, resolution)
    motion.target = this.#world.constrain({
      x: x - delta.x * resolution,
      y: y + delta.y * resolution,
      resolution,
    })
    this.#show(motion.target)
  }

  /** Ends `drag` or `pinch`. A pan glides on by `glide` pixels, and a pinch zooms to the nearest level. */
  release(point: ScreenPoint, glide: Delta | null, duration: number): void {
    const motion = this.#motion
    if (!motion) return
    const { currentView } = this
    if (motion.kind === 'zoom') {
      const resolution = this.viewport.scales.snap(currentView.resolution)
      this.#start(
        this.#world.constrain(zoomAround(currentView, this.viewport.size, point, resolution)),
        duration,
      )
    } else if (glide) {
      motion.anchor = point
      const { resolution } = currentView
      this.#start(
        this.#world.constrain({
          x: currentView.x - glide.x * resolution,
          y: currentView.y + glide.y * resolution,
          resolution,
        }),
        duration,
      )
    } else {
      motion.anchor = point
      this.#settle()
    }
  }

  /** Stops any move at once: a pan where it is, a zoom at the level it was heading for. */
  stop(): void {
    const motion = this.#motion
    if (!motion) return
    if (motion.kind === 'zoom') this.#show(this.#constrain(motion.target))
    this.#settle()
  }

  /** Adopts the map's new size, and a new view if one is given, without firing events for it. */
  refresh(viewState = this.settledView): void {
    this.stop()
    this.settledView = this.currentView = this.#constrain(viewState)
    this.extent = this.#extentOf(this.settledView)
    this.viewport.draw(this.settledView, false)
  }

  destroy(): void {
    this.#stopAnimation?.()
    this.#motion = null
    for (const { reject } of this.#pendingMoves.splice(0)) reject(new Error('The map was destroyed.'))
  }

  get #world(): World {
    return this.viewport.world
  }

  #constrain({ x, y, resolution }: ViewState): ViewState {
    return this.#world.constrain({ x, y, resolution: this.viewport.scales.snap(resolution) })
  }

  #start(target: ViewState, duration: number): void {
    const isZoom = Math.abs(target.resolution / this.currentView.resolution - 1) > 1e-7
    if (isZoom && this.#motion?.kind === 'pan') this.#settle(true)
    if (!this.#motion) {
      const anchor = isZoom
        ? fixedPoint(this.currentView, target, this.viewport.size)
        : new ScreenPoint(this.viewport.size.width / 2, this.viewport.size.height / 2)
      this.#begin(isZoom ? 'zoom' : 'pan', target, anchor)
    }
    this.#motion!.target = target
    this.#stopAnimation?.()
    const from = this.currentView
    if (duration <= 0 || document.hidden || !this.#isNear(from, target)) {
      this.#show(target)
      this.#settle()
      return
    }
    this.#stopAnimation = animate(duration, (progress) => {
      this.#show(interpolate(from, target, progress))
      if (progress >= 1) this.#settle()
    })
  }

  #begin(kind: Motion['kind'], target: ViewState, anchor: ScreenPoint): void {
    const { hooks, settledView, extent } = this
    this.#motion = { kind, from: settledView, target, anchor }
    if (kind === 'pan') hooks.onPanStart(extent, anchor)
    else hooks.onZoomStart(extent, settledView.resolution / target.resolution, anchor, this.#levelOf(target))
  }

  #show(viewState: ViewState): void {
    const motion = this.#motion
    if (!motion) return
    this.currentView = viewState
    this.viewport.draw(viewState, true)
    const { from, kind, anchor } = motion
    const extent = this.#extentOf(viewState)
    if (kind === 'pan') this.hooks.onPan(extent, deltaOf(from, viewState))
    else this.hooks.onZoom(extent, from.resolution / viewState.resolution, anchor)
  }

  #settle(continues = false): void {
    const motion = this.#motion
    if (!motion) return
    this.#stopAnimation?.()
    this.#stopAnimation = null
    this.#motion = null
    const { hooks, currentView } = this
    const { kind, from, anchor } = motion
    this.settledView = this.currentView = this.#world.normalize(currentView)
    this.viewport.draw(this.settledView, false)
    const arrived = continues ? [] : this.#pendingMoves.splice(0)
    const levelChange = Math.abs(this.settledView.resolution / from.resolution - 1) > 1e-7
    const extent = (this.extent = this.#extentOf(this.settledView))
    const lod = this.viewport.scales.levelOf(this.settledView.resolution)
    this.#isNotifying = true
    if (kind === 'pan') hooks.onPanEnd(extent, anchor)
    else hooks.onZoomEnd(extent, from.resolution / this.settledView.resolution, anchor, lod?.level ?? -1)
    hooks.onExtentChange(extent, levelChange ? null : deltaOf(from, currentView), levelChange, lod)
    this.#isNotifying = false
    for (const { resolve } of arrived) resolve()
    for (const start of this.#postponedMoves.splice(0)) start()
  }

  #extentOf(viewState: ViewState): Extent {
    return toExtent(viewState, this.viewport.size, this.#world.reference)
  }

  #levelOf(viewState: ViewState): number {
    return this.viewport.scales.levelOf(viewState.resolution)?.level ?? -1
  }

  /** An animation over a long distance is hard to follow, and loads tiles that nobody looks at. */
  #isNear(from: ViewState, to: ViewState): boolean {
    const { width, height } = this.viewport.size
    const coarser = Math.max(from.resolution, to.resolution)
    return Math.hypot(to.x - from.x, to.y - from.y) / coarser <= 2 * Math.max(width, height)
  }
}

function deltaOf(from: ViewState, to: ViewState): Delta {
  return { x: (from.x - to.x) / from.resolution, y: (to.y - from.y) / from.resolution }
}

/** Calls `step` once a frame with the eased progress. Hidden pages have no frames, so there it skips to the end. */
function animate(duration: number, step: (progress: number) => void): () => void {
  const start = performance.now()
  const controller = new AbortController()
  const finish = () => {
    stop()
    step(1)
  }
  const run = (now: number) => {
    const progress = Math.max(0, now - start) / duration
    if (progress >= 1) finish()
    else {
      frame = requestAnimationFrame(run)
      step(1 - (1 - progress) ** 3)
    }
  }
  const stop = () => {
    cancelAnimationFrame(frame)
    controller.abort()
  }
  let frame = requestAnimationFrame(run)
  document.addEventListener('visibilitychange', () => document.hidden && finish(), {
    signal: controller.signal,
  })
  return stop
}

export function rejectWith(error: Error): Promise<never> {
  return markAsHandled(Promise.reject(error))
}

/** Avoids "unhandled rejection" errors: most callers just send the map somewhere and ignore the result. */
export function markAsHandled<T>(result: Promise<T>): Promise<T> {
  result.catch(() => {})
  return result
}
