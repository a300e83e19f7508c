import View from 'ol/View'
import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import config from '../config'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Point from '../geometry/Point'
import ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import jsapi from '../nls/jsapi'
import type SpatialReference from '../SpatialReference'
import EngineMap from './EngineMap'
import engineProjection from './engineProjection'
import { inReference, placeOf, whenProjectable } from './inReference'
import followKeys from './Keyboard'
import MapSwitches from './MapSwitches'
import Navigator, { optional, rejected, type Stage } from './Navigator'
import type { MapOptions, View as MapView } from './options'
import Pointers from './Pointers'
import Scales, { type LevelOfDetail } from './Scales'
import {
  adjustView,
  type Box,
  beside,
  type Choice,
  type Cover,
  freeSize,
  middleOf,
  noCover,
  type Size,
  shows,
  toCoordinate,
  toExtent,
  toPixel,
  type ViewState,
  zoomedAround,
} from './ViewState'
import World from './World'

const interacting = 1
/** Pixels to keep clear on each side of a point, so that its marker is visible, too. */
const marker = 28

/** A map's element, its view, and the user input that changes it. */
export default abstract class NavigableMap extends MapSwitches {
  readonly id: string
  /** The element that the map was created in. */
  readonly container: HTMLElement
  /** The map's own element inside the container; info windows and other overlays are added here. */
  readonly root: HTMLElement
  /** The drawing engine's map. Only this API's own layers and toolbars may use it. */
  readonly engineMap: EngineMap
  /** Whether the map repeats the world beyond the date line. */
  readonly wrapAround180: boolean
  declare spatialReference: SpatialReference
  /** The home extent. The map may have opened with another one: see `firstView`. */
  declare _initialExtent?: Extent

  /** Drawing toolbars turn on immediate clicks, which don't wait to see whether a double click follows. */
  readonly navigationManager = {
    setImmediateClick: (immediate: boolean) => {
      this.#immediateClick = immediate
      if (this.#pointers) this.#pointers.immediateClick = immediate
    },
    /** Handles a click on an overlay like one on the map: two of them can be a double click. */
    click: (event: PointerEvent) => this.#pointers?.clicked(event),
    /** Converts a browser's pointer event on an overlay into a map event. */
    _processTouchEvent: (event: PointerEvent) => this.#pointers?.recordOf(event),
  }

  /**
   * Measures which part of the map panels cover along its edges; places are centered in the rest. Small panels count
   * only if they overlap `shown`, a part of the map that has to be visible.
   */
  measureCover: (shown?: Box) => Cover = () => noCover
  /** The last result of `measureCover`. */
  #cover = noCover
  /** The view last set by the user or by code. The map shifts from it when panels open, and returns when they close. */
  #chosen: Choice | null = null
  /** What the pop-up that was opened since then points to. */
  #place: Point | null = null
  /** Where the map shifted to by itself. If it is anywhere else now, the user or code has moved it since. */
  #kept: ViewState | null = null

  /** The last place that the map was sent to, and the view that shows it clear of panels. */
  #sent: { place: { x: number; y: number }; viewState: ViewState } | null = null

  readonly surface = document.createElement('div')
  #options: MapOptions
  #stage: (Stage & { size: Size }) | null = null
  #navigator: Navigator | null = null
  #pointers: Pointers | null = null
  #immediateClick = false
  #size: Size = { width: 0, height: 0 }
  #position = { x: 0, y: 0 }
  /** The extent that was requested while the map had no size. */
  #wished: { extent: Extent; fit: boolean } | null = null
  #handles: Handle[] = []

  constructor(container: HTMLElement | string, options: MapOptions) {
    super()
    const element = typeof container === 'string' ? document.getElementById(container) : container
    if (!element) throw new Error(`There is no element "${container}" to show a map in.`)
    this.#options = options
    this.container = element
    this.id = element.id || `map${++count}`
    this.wrapAround180 = options.wrapAround180 ?? true

    const { surface } = this
    surface.className = 'corvane-map-surface'
    surface.tabIndex = 0
    surface.role = 'application'
    surface.ariaLabel = jsapi.map.title
    this.root = document.createElement('div')
    this.root.id = `${this.id}_root`
    this.root.className = 'corvane-map'
    this.root.append(surface)
    element.append(this.root)
    this.engineMap = new EngineMap({
      target: surface,
      controls: [],
      interactions: [],
      layers: [],
      // The browser has its own limit for each server; one for all would let a slow server hold up the others.
      maxTilesLoading: 200,
    })
    this.#size = { width: this.root.clientWidth, height: this.root.clientHeight }
    this.#position = this.position
    if (options.autoResize !== false) {
      const observer = new ResizeObserver(() => this.resize())
      observer.observe(this.root)
      this.#handles.push({ remove: () => observer.disconnect() })
    }
  }

  protected abstract graphicAt(pixel: ScreenPoint): Graphic | undefined
  /** The location that an open pop-up points to. */
  protected abstract pointedAt(): Point | null

  /** Sets up the view and user input, once the coordinate system and levels are known. */
  protected takePlace(
    reference: SpatialReference,
    levels: LevelOfDetail[] | undefined,
    whole: Extent | null,
  ): void {
    this.spatialReference = reference
    const world = new World(reference, engineProjection(reference), this.wrapAround180)
    const view = new View({
      projection: world.projection,
      enableRotation: false,
      multiWorld: true,
      // The navigator enforces the limits.
      minResolution: 1e-12,
      maxResolution: 1e12,
    })
    let moves = false
    const draw = ({ x, y, resolution }: ViewState, moving: boolean) => {
      view.setCenter([x, y])
      view.setResolution(resolution)
      // While this hint is set, layers with many features put off redrawing.
      if (moving !== moves) view.setHint(interacting, moving ? 1 : -1)
      moves = moving
    }
    this.#stage = {
      size: this.#size,
      scales: new Scales(world.metresPerUnit, levels, this.#options),
      world,
      draw,
    }
    this.#navigator = new Navigator(this.#stage, this, this.#homeView(whole))
    const { settled } = this.#navigator
    this._initialExtent = this.#wished?.extent ?? toExtent(settled, this.#roomySize, reference)
    const { firstView } = this.#options
    if (firstView) this.#showFirst(firstView)
    this.engineMap.setView(view)
    this.#startInput(this.#navigator)
  }

  /** Adopts the levels of a basemap that loaded late. This never zooms in, so that nothing in view is lost. */
  protected takeLevels(levels: LevelOfDetail[]): void {
    const [stage, navigator] = [this.#stage!, this.#here]
    stage.scales = new Scales(stage.world.metresPerUnit, levels, this.#options)
    const settle = () => {
      const { target } = navigator
      const resolution = stage.scales.snapOut(target.resolution)
      void navigator.go({ ...target, resolution }, config.defaults.map.zoomDuration)
    }
    // Don't interrupt a move in progress.
    if (navigator.moving) this.once('extent-change', settle)
    else settle()
  }

  // The current view

  get width(): number {
    return this.#size.width
  }

  get height(): number {
    return this.#size.height
  }

  /** The page coordinates of the map's top left corner. */
  get position(): { x: number; y: number } {
    const { left, top } = this.root.getBoundingClientRect()
    return { x: left + window.scrollX, y: top + window.scrollY }
  }

  /** Where the map is heading, or where it is if it isn't moving. */
  get _target(): ViewState | undefined {
    return this.#navigator?.target
  }

  /** What the map shows. It stays the same object until "extent-change" reports a new one. */
  get extent(): Extent {
    return this.#navigator?.extent as Extent
  }

  /**
   * The extent last set by the user or by code, and what covered the map then. To keep it visible beside panels, the
   * map may have shifted since.
   */
  get chosenView(): { extent: Extent; cover: Cover } {
    const { viewState, size, cover } = this.#chosenBefore(this.#here.target)
    return { extent: toExtent(viewState, size, this.spatialReference), cover }
  }

  /** The part of the map that nothing covers, in its pixels. */
  get seenBox(): { left: number; top: number } & Size {
    return this.seenBoxFor()
  }

  /** Like `seenBox`, but also clear of small panels that overlap `shown`. */
  seenBoxFor(shown?: Box): { left: number; top: number } & Size {
    const cover = this.measureCover(shown)
    return { left: cover.left, top: cover.top, ...freeSize(this.#size, cover) }
  }

  /** The location at the center of `seenBox`. */
  get seenMiddle(): Point {
    const { left, top, width, height } = this.seenBox
    return this.toMap({ x: left + width / 2, y: top + height / 2 })
  }

  /** The place that the map was last sent to, or null if it has moved since. */
  get lookedAt(): Point | null {
    const sent = this.#sent
    if (!sent || !this.#here.isSame(sent.viewState, this.#here.target)) return null
    return new Point(sent.place.x, sent.place.y, this.spatialReference)
  }

  get isMoving(): boolean {
    return !!this.#navigator?.moving
  }

  /** The part of the extent that no panel covers. */
  get seenExtent(): Extent {
    const { left, top, width, height } = this.seenBox
    if (width === this.width && height === this.height) return this.extent
    const start = this.toMap({ x: left, y: top + height })
    const end = this.toMap({ x: left + width, y: top })
    return new Extent(start.x, start.y, end.x, end.y, this.spatialReference)
  }

  /** Whether an extent is visible as a whole, without even a small panel over it. */
  showsAllOf(extent: Extent): boolean {
    const shown = this.#boxOf(extent, this.#here.settled)
    const cover = this.measureCover(shown)
    return (
      shown.left >= cover.left &&
      shown.top >= cover.top &&
      shown.right <= this.width - cover.right &&
      shown.bottom <= this.height - cover.bottom
    )
  }

  /** Pixels from the map's top left corner. While the map is moving, they refer to the view before the move. */
  toScreen(point: Point | { x: number; y: number }, fractions = false): ScreenPoint {
    const place = point instanceof Point ? placeOf(point, this.spatialReference) : point
    const { x, y } = toPixel(this.#here.settled, this.#size, place)
    return fractions ? new ScreenPoint(x, y) : new ScreenPoint(Math.round(x), Math.round(y))
  }

  toMap(pixel: { x: number; y: number }): Point {
    const { x, y } = toCoordinate(this.#here.settled, this.#size, pixel)
    return new Point(x, y, this.spatialReference)
  }

  /** The denominator of the map's scale, or of the given level's. */
  getScale(level?: number): number {
    const found = level == null ? null : this.#levels.find((entry) => entry.level === level)
    if (found) return found.scale
    return this.#navigator ? this.#scales.scaleOf(this.#here.settled.resolution) : 0
  }

  getResolution(): number {
    return this.#here.settled.resolution
  }

  /** -1 on a map without levels. */
  getLevel(): number {
    return this.#scales.levelOf(this.#here.target.resolution)?.level ?? -1
  }

  getMinZoom(): number {
    return this.#levels[0]?.level ?? -1
  }

  getMaxZoom(): number {
    return this.#levels.at(-1)?.level ?? -1
  }

  getNumLevels(): number {
    return this.#levels.length
  }

  /** The width of one copy of the world in pixels, or -1 on a map that doesn't repeat it. */
  _getFrameWidth(): number {
    const width = this.#stage?.world.width
    return width ? Math.round(width / this.#here.settled.resolution) : -1
  }

  // Moving the map: each promise resolves once the map has arrived and fired its events

  /**
   * Shows an extent at the nearest level, or with `fit` at one that shows all of it beside the panels along the map's
   * edges. `free` avoids more panels: without `fit` those along the edges, and with it also small ones over the extent.
   */
  setExtent(extent: Extent, fit = false, free = false): Promise<void> {
    return this.#moveTo(extent, () => {
      const wished = inReference(extent, this.spatialReference)
      this.#wished = this.#size.width ? null : { extent: wished, fit }
      const viewState = this.#viewFor(wished, fit, free)
      if (fit) this.#sent = { place: this.#stage!.world.within(wished).getCenter(), viewState }
      return viewState
    })
  }

  /** Whether the map is already where `setExtent` would take it, and isn't moving. */
  isAt(extent: Extent, fit = false, free = false): boolean {
    return this.#here.isAt(this.#viewFor(inReference(extent, this.spatialReference), fit, free))
  }

  centerAt(point: Point): Promise<void> {
    return this.#moveTo(point, () => this.#viewAt(point, this.#here.target.resolution))
  }

  centerAndZoom(point: Point, level: number): Promise<void> {
    return this.#moveTo(point, () => this.#viewAt(point, this.#resolutionOf(level)))
  }

  setLevel(level: number): Promise<void> {
    return this.#move(() => this.#zoomedTo(this.#resolutionOf(level)))
  }

  /** If the map has levels, zooms to the nearest one. */
  setScale(scale: number): Promise<void> {
    return this.#move(() => this.#zoomedTo(this.#scales.snap(this.#scales.resolutionOf(Number(scale)))))
  }

  /** Zooms by levels. On a map without levels, each step doubles or halves the scale. */
  _extentUtil({ numLevels }: { numLevels: number }): Promise<void> {
    return this.zoomBy(numLevels)
  }

  /** Zooms by levels around `anchor`, or else around the center of the uncovered part of the map. */
  zoomBy(levels: number, anchor?: ScreenPoint): Promise<void> {
    return this.#move(() => {
      const { target, shown } = this.#here
      const resolution = this.#scales.step(target.resolution, levels)
      // At the first or last level, don't interrupt a pan in progress.
      if (resolution === target.resolution) return target
      return anchor ? zoomedAround(shown, this.#size, anchor, resolution) : this.#zoomedTo(resolution)
    })
  }

  /** Pans by fractions of the map's width and height. */
  panBy(right: number, down: number): Promise<void> {
    return this.#move(() => {
      const { x, y, resolution } = this.#here.target
      const { width, height } = this.#size
      return { x: x + right * width * resolution, y: y - down * height * resolution, resolution }
    })
  }

  /** Clicks the center of the uncovered part of the map, for keyboard users. */
  clickMiddle(): void {
    const { left, top, width, height } = this.seenBox
    const corner = this.surface.getBoundingClientRect()
    const [clientX, clientY] = [corner.left + left + width / 2, corner.top + top + height / 2]
    const event = new PointerEvent('click', { clientX, clientY, pointerType: 'keyboard' })
    if (this.#pointers) this.onClick(this.#pointers.recordOf(event))
  }

  /** Positions the crosshair that shows where `clickMiddle` clicks. */
  #markMiddle(): void {
    const { left, top, width, height } = this.seenBox
    this.surface.style.setProperty('--middle-x', `${left + width / 2}px`)
    this.surface.style.setProperty('--middle-y', `${top + height / 2}px`)
  }

  setMapCursor(cursor: string): void {
    this.surface.style.cursor = cursor === 'default' ? '' : cursor
  }

  // Size and position on the page

  /** Call this when a panel over the map opens, closes, or changes size, to keep what the user looks at in view. */
  coverChanged(): void {
    const navigator = this.#navigator
    if (!navigator) return
    const { target } = navigator
    const to = this.#keepInView(this.#chosenBefore(target))
    if (!navigator.isSame(to, target)) void this.#go(to)
  }

  /** Adapts to a new size of the element and keeps the center. A hidden map keeps its last size. */
  resize(): void {
    this.reposition()
    const { clientWidth: width, clientHeight: height } = this.root
    if (!width || !height || (width === this.#size.width && height === this.#size.height)) return
    const navigator = this.#navigator
    // If the map is moving, its destination is what counts.
    const chosen = navigator && this.#chosenBefore(navigator.target)
    navigator?.rest()
    this.#size = { width, height }
    this.engineMap.updateSize()
    if (!navigator || !chosen || !this.#stage) return
    this.#stage.size = this.#size
    const wished = this.#wished
    this.#wished = null
    const kept = this.#keepInView(chosen)
    navigator.refresh(wished ? this.#viewFor(wished.extent, wished.fit) : kept)
    const lod = this.#scales.levelOf(navigator.settled.resolution)
    this.onResize(this.extent, width, height)
    this.onExtentChange(this.extent, { x: 0, y: 0 }, false, lod)
  }

  /** Fires "reposition" if the map has moved on the page. */
  reposition(): void {
    const { x, y } = this.position
    if (x === this.#position.x && y === this.#position.y) return
    this.#position = { x, y }
    this.onReposition(x, y)
  }

  protected leavePlace(): void {
    this.#navigator?.destroy()
    this.#pointers?.destroy()
    for (const handle of this.#handles.splice(0)) handle.remove()
    this.engineMap.setTarget(undefined)
    this.engineMap.dispose()
    this.root.remove()
  }

  get #here(): Navigator {
    if (!this.#navigator) throw new Error('The map has not loaded yet.')
    return this.#navigator
  }

  get #scales(): Scales {
    return this.#stage?.scales ?? new Scales(1)
  }

  get #levels(): LevelOfDetail[] {
    return this.#scales.levels
  }

  /** Moves the map to a place whose coordinate system may have to be loaded first. */
  #moveTo(place: Geometry | null | undefined, target: () => ViewState): Promise<void> {
    if (!place) return rejected(new Error('The map can only be moved to a place.'))
    return optional(Promise.resolve(whenProjectable([place.spatialReference], () => this.#move(target))))
  }

  #move(target: () => ViewState): Promise<void> {
    try {
      this.#wished = null
      const to = target()
      // `coverChanged` may not have been called yet for a panel that has just opened.
      this.#cover = this.measureCover()
      return this.#go(to)
    } catch (error) {
      return rejected(error as Error)
    }
  }

  #go(to: ViewState): Promise<void> {
    const navigator = this.#here
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches
    const zooms = to.resolution !== navigator.target.resolution
    const { panDuration, zoomDuration } = config.defaults.map
    return navigator.go(to, still ? 0 : zooms ? zoomDuration : panDuration)
  }

  #resolutionOf(level: number): number {
    const found = this.#levels.find((entry) => entry.level === Number(level))
    if (!found) throw new Error(`The map has no level ${level}.`)
    return found.resolution
  }

  #viewFor(wished: Extent, fit: boolean, free = false): ViewState {
    const { width, height } = this.#size
    const shape = wished.getWidth() / wished.getHeight() / (width / height)
    // An extent with the map's aspect ratio is a former view: restore it even if it reaches beyond the world.
    const extent = !fit && Math.abs(shape - 1) < 1e-6 ? wished : this.#stage!.world.within(wished)
    const viewState = this.#viewBeside(fit ? this.measureCover() : noCover, extent, fit)
    if (!free) return viewState
    if (!fit)
      return adjustView({ viewState, size: this.#size, cover: noCover }, this.#size, this.measureCover())
    return this.#viewBeside(this.measureCover(this.#boxOf(extent, viewState)), extent, fit)
  }

  /** The view that centers a point in the uncovered part of the map, clear of small panels, too. */
  #viewAt(point: Point, resolution: number): ViewState {
    const place = { ...placeOf(point, this.spatialReference), resolution }
    const { x, y } = toPixel(beside(this.measureCover(), place), this.#size, place)
    const around = { left: x - marker, top: y - marker, right: x + marker, bottom: y + marker }
    const viewState = beside(this.measureCover(around), place)
    this.#sent = { place, viewState }
    return viewState
  }

  #boxOf({ xmin, ymin, xmax, ymax }: Extent, viewState: ViewState): Box {
    const { x: left, y: top } = toPixel(viewState, this.#size, { x: xmin, y: ymax })
    const { x: right, y: bottom } = toPixel(viewState, this.#size, { x: xmax, y: ymin })
    return { left, top, right, bottom }
  }

  #viewBeside(cover: Cover, extent: Extent, fit: boolean): ViewState {
    const { x, y } = extent.getCenter()
    const { width, height } = freeSize(this.#roomySize, cover)
    const resolution = Math.max(extent.getWidth() / width, extent.getHeight() / height)
    const scales = this.#scales
    if (resolution > 0)
      return beside(cover, { x, y, resolution: fit ? scales.snapOut(resolution) : scales.snap(resolution) })
    // A point has no extent to fit: zoom in to the last level, or keep the resolution on a map without levels.
    return { x, y, resolution: this.#levels.at(-1)?.resolution ?? this.#here.target.resolution }
  }

  /** The current view at another resolution, zoomed around the center of the uncovered part of the map. */
  #zoomedTo(resolution: number): ViewState {
    const cover = this.measureCover()
    return beside(cover, { ...middleOf(cover, this.#here.target), resolution })
  }

  /** Call this before the map changes: returns the chosen view, and notes what an open pop-up points to. */
  #chosenBefore(target: ViewState): Choice {
    if (!this.#chosen || !this.#kept || !this.#here.isSame(this.#kept, target)) {
      this.#chosen = { viewState: target, size: this.#size, cover: this.#cover }
      this.#place = null
    }
    const place = this.pointedAt()
    // A place that the user has moved out of view doesn't have to stay visible.
    if (place) this.#place = shows(target, this.#size, placeOf(place, this.spatialReference)) ? place : null
    return this.#chosen
  }

  /** The view that shows the chosen one, and what the pop-up points to, beside the panels that are open now. */
  #keepInView(chosen: Choice): ViewState {
    this.#cover = this.measureCover()
    this.#markMiddle()
    const kept = adjustView(chosen, this.#size, this.#cover)
    return (this.#kept = this.#place ? this.#uncovered(this.#place, kept) : kept)
  }

  /** Shifts a view just far enough for a point to be clear of all panels, small ones included. */
  #uncovered(point: Point, viewState: ViewState): ViewState {
    const { x, y } = toPixel(viewState, this.#size, placeOf(point, this.spatialReference))
    const box = { left: x - marker, top: y - marker, right: x + marker, bottom: y + marker }
    const seen = this.seenBoxFor(box)
    const beyond = (at: number, start: number, length: number) => {
      const end = start + length
      return at < start ? at - start - marker : at > end ? at - end + marker : 0
    }
    const { resolution } = viewState
    return {
      x: viewState.x + beyond(x, seen.left, seen.width) * resolution,
      y: viewState.y - beyond(y, seen.top, seen.height) * resolution,
      resolution,
    }
  }

  /** The map's size, or a typical one as long as it has none. */
  get #roomySize(): Size {
    return this.#size.width && this.#size.height ? this.#size : { width: 400, height: 400 }
  }

  #homeView(whole: Extent | null): ViewState {
    const { spatialReference: reference } = this
    const bounds = this.#stage!.world.projection.getExtent() as [number, number, number, number] | null
    const extent =
      shownIn(reference, this.#options.extent) ??
      shownIn(reference, whole) ??
      (bounds ? new Extent(...bounds, reference) : new Extent(-1, -1, 1, 1, reference))
    return this.#viewOf({ ...this.#options, extent })
  }

  #showFirst(view: MapView): void {
    const navigator = this.#here
    navigator.refresh(this.#viewOf(view, navigator.settled))
    const { settled: viewState } = navigator
    if (view.cover) this.#chosen = { viewState, size: this.#size, cover: view.cover }
    this.#kept = viewState
  }

  /** Whatever a view leaves out is taken from `before`. */
  #viewOf({ extent, center, zoom, scale, fitExtent = false }: MapView, before?: ViewState): ViewState {
    const reference = this.spatialReference
    const given = shownIn(reference, extent)
    const viewState = given ? this.#viewFor(given, fitExtent) : before!
    const place = center && attempt(() => placeOf(center, reference))
    // Coordinates outside the range of their projection don't convert to finite numbers.
    const middle = place && Number.isFinite(place.x + place.y) ? place : viewState
    const asked = Math.min(this.getMaxZoom(), Math.max(this.getMinZoom(), Number(zoom ?? Number.NaN)))
    const level = this.#levels.find((entry) => entry.level === asked)
    const resolution =
      level?.resolution ??
      (Number(scale) > 0 ? this.#scales.resolutionOf(Number(scale)) : viewState.resolution)
    const isExtentWhole = middle === viewState && resolution === viewState.resolution
    if (!isExtentWhole || this.#size.width) this.#wished = null
    else if (given) this.#wished = { extent: given, fit: fitExtent }
    return { x: middle.x, y: middle.y, resolution }
  }

  #startInput(navigator: Navigator): void {
    const { surface } = this
    const pointers = new Pointers(surface, this, navigator, {
      placeAt: (pixel) => {
        const { x, y } = toCoordinate(navigator.shown, this.#size, pixel)
        return new Point(x, y, this.spatialReference)
      },
      graphicAt: (pixel) => this.graphicAt(pixel),
      zoomToBox: (box, out) => void this.#move(() => this.#viewForBox(box, out)),
    })
    pointers.immediateClick = this.#immediateClick
    this.#pointers = pointers
    this.#handles.push(
      followKeys(surface, this),
      listen(surface, 'focus', () => this.#markMiddle()),
    )
  }

  /** The view that fills the map with the box, or with `out` the one that shrinks the current view into it. */
  #viewForBox(box: DOMRectReadOnly, out: boolean): ViewState {
    const { settled } = this.#here
    const { width, height } = this.#size
    const { x, y } = toCoordinate(settled, this.#size, {
      x: box.x + box.width / 2,
      y: box.y + box.height / 2,
    })
    const part = Math.max(box.width / width, box.height / height)
    const resolution = settled.resolution * (out ? 1 / part : part)
    return { x, y, resolution: this.#scales.snapOut(resolution) }
  }
}

let count = 0

function shownIn(reference: SpatialReference, given: MapView['extent'] | null): Extent | null {
  const extent = given && (given instanceof Extent ? given : new Extent(given))
  const shown = extent && attempt(() => inReference(extent, reference))
  return shown && Number.isFinite(shown.getWidth() + shown.getHeight()) ? shown : null
}

/** Null if the coordinate system isn't supported. */
function attempt<T>(convert: () => T): T | null {
  try {
    return convert()
  } catch {
    return null
  }
}
