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
import addKeyboardListeners from './addKeyboardListeners'
import EngineMap from './EngineMap'
import engineProjection from './engineProjection'
import MapSwitches from './MapSwitches'
import Navigator, { markAsHandled, rejectWith, type Viewport } from './Navigator'
import type { MapOptions, View as MapView } from './options'
import Pointers from './Pointers'
import { convertExtent, convertPoint, whenProjectable } from './reproject'
import Scales, { type LevelOfDetail } from './Scales'
import {
  addCoverOffset,
  adjustView,
  type Box,
  type Cover,
  isInView,
  noCover,
  removeCoverOffset,
  type Size,
  toCoordinate,
  toExtent,
  toPixel,
  uncoveredSize,
  type ViewSnapshot,
  type ViewState,
  zoomAround,
} from './ViewState'
import World from './World'

const interactingHint = 1
/** Pixels to keep clear on each side of a point, so that its marker is visible, too. */
const markerMargin = 28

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
    click: (event: PointerEvent) => this.#pointers?.handleOverlayClick(event),
    /** Converts a browser's pointer event on an overlay into a map event. */
    _processTouchEvent: (event: PointerEvent) => this.#pointers?.toMapEvent(event),
  }

  /**
   * Measures which part of the map panels cover along its edges; locations are centered in the rest. Small panels count
   * only if they overlap `box`, a part of the map that has to be visible.
   */
  measureCover: (box?: Box) => Cover = () => noCover
  /** The last result of `measureCover`. */
  #cover = noCover
  /** The view last set by the user or by code. The map shifts from it when panels open, and returns when they close. */
  #intendedView: ViewSnapshot | null = null
  /**
   * The location of the last pop-up. The map keeps it clear of panels until it is moved out of view, or until the map
   * moves after the pop-up has closed.
   */
  #popupAnchor: Point | null = null
  /** Where the map shifted to by itself. If it is anywhere else now, the user or code has moved it since. */
  #adjustedView: ViewState | null = null

  /** The point that the map was last centered on, and the view that shows it clear of panels. */
  #centered: { point: { x: number; y: number }; viewState: ViewState } | null = null

  readonly surface = document.createElement('div')
  #options: MapOptions
  #viewport: (Viewport & { size: Size }) | null = null
  #navigator: Navigator | null = null
  #pointers: Pointers | null = null
  #immediateClick = false
  #size: Size = { width: 0, height: 0 }
  #position = { x: 0, y: 0 }
  /** The extent that was requested while the map had no size. */
  #pendingView: { extent: Extent; fit: boolean } | null = null
  #handles: Handle[] = []

  constructor(container: HTMLElement | string, options: MapOptions) {
    super()
    const element = typeof container === 'string' ? document.getElementById(container) : container
    if (!element) throw new Error(`There is no element "${container}" to show a map in.`)
    this.#options = options
    this.container = element
    this.id = element.id || `map${++mapCount}`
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
  protected abstract getPopupAnchor(): Point | null

  /** Sets up the view and user input, once the coordinate system and levels are known. */
  protected initializeView(
    reference: SpatialReference,
    levels: LevelOfDetail[] | undefined,
    fullExtent: Extent | null,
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
    let wasMoving = false
    const draw = ({ x, y, resolution }: ViewState, moving: boolean) => {
      view.setCenter([x, y])
      view.setResolution(resolution)
      // While this hint is set, layers with many features put off redrawing.
      if (moving !== wasMoving) view.setHint(interactingHint, moving ? 1 : -1)
      wasMoving = moving
    }
    this.#viewport = {
      size: this.#size,
      scales: new Scales(world.metersPerUnit, levels, this.#options),
      world,
      draw,
    }
    this.#navigator = new Navigator(this.#viewport, this, this.#homeView(fullExtent))
    const { settledView } = this.#navigator
    this._initialExtent = this.#pendingView?.extent ?? toExtent(settledView, this.#sizeOrDefault, reference)
    const { firstView } = this.#options
    if (firstView) this.#showFirstView(firstView)
    this.engineMap.setView(view)
    this.#startInput(this.#navigator)
  }

  /** Adopts the levels of a basemap that loaded late. This never zooms in, so that nothing in view is lost. */
  protected adoptLevels(levels: LevelOfDetail[]): void {
    const [viewport, navigator] = [this.#viewport!, this.#loadedNavigator]
    viewport.scales = new Scales(viewport.world.metersPerUnit, levels, this.#options)
    const snapToLevel = () => {
      const { target } = navigator
      const resolution = viewport.scales.snapOut(target.resolution)
      void navigator.go({ ...target, resolution }, config.defaults.map.zoomDuration)
    }
    // Don't interrupt a move in progress.
    if (navigator.isMoving) this.once('extent-change', snapToLevel)
    else snapToLevel()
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
  get intendedView(): { extent: Extent; cover: Cover } {
    const { viewState, size, cover } = this.#captureIntendedView(this.#loadedNavigator.target)
    return { extent: toExtent(viewState, size, this.spatialReference), cover }
  }

  /** The part of the map that nothing covers, in its pixels. */
  get visibleBox(): { left: number; top: number } & Size {
    return this.visibleBoxFor()
  }

  /** Like `visibleBox`, but also clear of small panels that overlap `box`. */
  visibleBoxFor(box?: Box): { left: number; top: number } & Size {
    const cover = this.measureCover(box)
    return { left: cover.left, top: cover.top, ...uncoveredSize(this.#size, cover) }
  }

  /** The location at the center of `visibleBox`. */
  get visibleCenter(): Point {
    const { left, top, width, height } = this.visibleBox
    return this.toMap({ x: left + width / 2, y: top + height / 2 })
  }

  /** The point that the map was last centered on, or null if it has moved since. */
  get centeredPoint(): Point | null {
    const centered = this.#centered
    if (!centered || !this.#loadedNavigator.isSame(centered.viewState, this.#loadedNavigator.target))
      return null
    return new Point(centered.point.x, centered.point.y, this.spatialReference)
  }

  get isMoving(): boolean {
    return !!this.#navigator?.isMoving
  }

  /** The part of the extent that no panel covers. */
  get visibleExtent(): Extent {
    const { left, top, width, height } = this.visibleBox
    if (width === this.width && height === this.height) return this.extent
    const bottomLeft = this.toMap({ x: left, y: top + height })
    const topRight = this.toMap({ x: left + width, y: top })
    return new Extent(bottomLeft.x, bottomLeft.y, topRight.x, topRight.y, this.spatialReference)
  }

  /** Whether an extent is visible as a whole, without even a small panel over it. */
  showsAllOf(extent: Extent): boolean {
    const box = this.#boxOf(extent, this.#loadedNavigator.settledView)
    const cover = this.measureCover(box)
    return (
      box.left >= cover.left &&
      box.top >= cover.top &&
      box.right <= this.width - cover.right &&
      box.bottom <= this.height - cover.bottom
    )
  }

  /** Pixels from the map's top left corner. While the map is moving, they refer to the view before the move. */
  toScreen(point: Point | { x: number; y: number }, keepsFractions = false): ScreenPoint {
    const converted = point instanceof Point ? convertPoint(point, this.spatialReference) : point
    const { x, y } = toPixel(this.#loadedNavigator.settledView, this.#size, converted)
    return keepsFractions ? new ScreenPoint(x, y) : new ScreenPoint(Math.round(x), Math.round(y))
  }

  toMap(pixel: { x: number; y: number }): Point {
    const { x, y } = toCoordinate(this.#loadedNavigator.settledView, this.#size, pixel)
    return new Point(x, y, this.spatialReference)
  }

  /** The denominator of the map's scale, or of the given level's. */
  getScale(level?: number): number {
    const found = level == null ? null : this.#levels.find((entry) => entry.level === level)
    if (found) return found.scale
    return this.#navigator ? this.#scales.scaleOf(this.#loadedNavigator.settledView.resolution) : 0
  }

  getResolution(): number {
    return this.#loadedNavigator.settledView.resolution
  }

  /** -1 on a map without levels. */
  getLevel(): number {
    return this.#scales.levelOf(this.#loadedNavigator.target.resolution)?.level ?? -1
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
    const width = this.#viewport?.world.width
    return width ? Math.round(width / this.#loadedNavigator.settledView.resolution) : -1
  }

  // Moving the map: each promise resolves once the map has arrived and fired its events

  /**
   * Shows an extent at the nearest level. With `fit`, shows all of it beside the panels along the map's edges.
   * `avoidPanels` also shifts it away from those panels, or with `fit`, from small panels that would cover it.
   */
  setExtent(extent: Extent, fit = false, avoidPanels = false): Promise<void> {
    return this.#moveTo(extent, () => {
      const converted = convertExtent(extent, this.spatialReference)
      this.#pendingView = this.#size.width ? null : { extent: converted, fit }
      const viewState = this.#viewForExtent(converted, fit, avoidPanels)
      if (fit) this.#centered = { point: this.#viewport!.world.clip(converted).getCenter(), viewState }
      return viewState
    })
  }

  /** Whether the map is already where `setExtent` would take it, and isn't moving. */
  isAt(extent: Extent, fit = false, avoidPanels = false): boolean {
    return this.#loadedNavigator.isAt(
      this.#viewForExtent(convertExtent(extent, this.spatialReference), fit, avoidPanels),
    )
  }

  centerAt(point: Point): Promise<void> {
    return this.#moveTo(point, () => this.#viewForPoint(point, this.#loadedNavigator.target.resolution))
  }

  centerAndZoom(point: Point, level: number): Promise<void> {
    return this.#moveTo(point, () => this.#viewForPoint(point, this.#resolutionOf(level)))
  }

  setLevel(level: number): Promise<void> {
    return this.#move(() => this.#viewAtResolution(this.#resolutionOf(level)))
  }

  /** If the map has levels, zooms to the nearest one. */
  setScale(scale: number): Promise<void> {
    return this.#move(() =>
      this.#viewAtResolution(this.#scales.snap(this.#scales.resolutionOf(Number(scale)))),
    )
  }

  /** Zooms by levels. On a map without levels, each step doubles or halves the scale. */
  _extentUtil({ numLevels }: { numLevels: number }): Promise<void> {
    return this.zoomBy(numLevels)
  }

  /** Zooms by levels around `anchor`, or else around the center of the uncovered part of the map. */
  zoomBy(levels: number, anchor?: ScreenPoint): Promise<void> {
    return this.#move(() => {
      const { target, currentView } = this.#loadedNavigator
      const resolution = this.#scales.step(target.resolution, levels)
      // At the first or last level, don't interrupt a pan in progress.
      if (resolution === target.resolution) return target
      return anchor
        ? zoomAround(currentView, this.#size, anchor, resolution)
        : this.#viewAtResolution(resolution)
    })
  }

  /** Pans by fractions of the map's width and height. */
  panBy(right: number, down: number): Promise<void> {
    return this.#move(() => {
      const { x, y, resolution } = this.#loadedNavigator.target
      const { width, height } = this.#size
      return { x: x + right * width * resolution, y: y - down * height * resolution, resolution }
    })
  }

  /** Clicks the center of the uncovered part of the map, for keyboard users. */
  clickCenter(): void {
    const { left, top, width, height } = this.visibleBox
    const surfaceBox = this.surface.getBoundingClientRect()
    const [clientX, clientY] = [surfaceBox.left + left + width / 2, surfaceBox.top + top + height / 2]
    const event = new PointerEvent('click', { clientX, clientY, pointerType: 'keyboard' })
    if (this.#pointers) this.onClick(this.#pointers.toMapEvent(event))
  }

  /** Positions the crosshair that shows where `clickCenter` clicks. */
  #positionCrosshair(): void {
    const { left, top, width, height } = this.visibleBox
    this.surface.style.setProperty('--center-x', `${left + width / 2}px`)
    this.surface.style.setProperty('--center-y', `${top + height / 2}px`)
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
    const to = this.#adjustToPanels(this.#captureIntendedView(target))
    if (!navigator.isSame(to, target)) void this.#go(to)
  }

  /** Adapts to a new size of the element and keeps the center. A hidden map keeps its last size. */
  resize(): void {
    this.reposition()
    const { clientWidth: width, clientHeight: height } = this.root
    if (!width || !height || (width === this.#size.width && height === this.#size.height)) return
    const navigator = this.#navigator
    // If the map is moving, its destination is what counts.
    const intended = navigator && this.#captureIntendedView(navigator.target)
    navigator?.stop()
    this.#size = { width, height }
    this.engineMap.updateSize()
    if (!navigator || !intended || !this.#viewport) return
    this.#viewport.size = this.#size
    const pending = this.#pendingView
    this.#pendingView = null
    const adjusted = this.#adjustToPanels(intended)
    navigator.refresh(pending ? this.#viewForExtent(pending.extent, pending.fit) : adjusted)
    const lod = this.#scales.levelOf(navigator.settledView.resolution)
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

  protected disposeView(): void {
    this.#navigator?.destroy()
    this.#pointers?.destroy()
    for (const handle of this.#handles.splice(0)) handle.remove()
    this.engineMap.setTarget(undefined)
    this.engineMap.dispose()
    this.root.remove()
  }

  get #loadedNavigator(): Navigator {
    if (!this.#navigator) throw new Error('The map has not loaded yet.')
    return this.#navigator
  }

  get #scales(): Scales {
    return this.#viewport?.scales ?? new Scales(1)
  }

  get #levels(): LevelOfDetail[] {
    return this.#scales.levels
  }

  /** Moves the map to a geometry whose coordinate system may have to be loaded first. */
  #moveTo(geometry: Geometry | null | undefined, getTarget: () => ViewState): Promise<void> {
    if (!geometry) return rejectWith(new Error('The map can only be moved to a location.'))
    return markAsHandled(
      Promise.resolve(whenProjectable([geometry.spatialReference], () => this.#move(getTarget))),
    )
  }

  #move(getTarget: () => ViewState): Promise<void> {
    try {
      this.#pendingView = null
      const to = getTarget()
      // `coverChanged` may not have been called yet for a panel that has just opened.
      this.#cover = this.measureCover()
      return this.#go(to)
    } catch (error) {
      return rejectWith(error as Error)
    }
  }

  #go(to: ViewState): Promise<void> {
    const navigator = this.#loadedNavigator
    const prefersReducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches
    const isZoom = to.resolution !== navigator.target.resolution
    const { panDuration, zoomDuration } = config.defaults.map
    return navigator.go(to, prefersReducedMotion ? 0 : isZoom ? zoomDuration : panDuration)
  }

  #resolutionOf(level: number): number {
    const found = this.#levels.find((entry) => entry.level === Number(level))
    if (!found) throw new Error(`The map has no level ${level}.`)
    return found.resolution
  }

  #viewForExtent(requested: Extent, fit: boolean, avoidPanels = false): ViewState {
    const { width, height } = this.#size
    const relativeAspect = requested.getWidth() / requested.getHeight() / (width / height)
    // An extent with the map's aspect ratio is a former view: restore it even if it reaches beyond the world.
    const extent =
      !fit && Math.abs(relativeAspect - 1) < 1e-6 ? requested : this.#viewport!.world.clip(requested)
    const viewState = this.#viewClearOf(fit ? this.measureCover() : noCover, extent, fit)
    if (!avoidPanels) return viewState
    if (!fit)
      return adjustView({ viewState, size: this.#size, cover: noCover }, this.#size, this.measureCover())
    return this.#viewClearOf(this.measureCover(this.#boxOf(extent, viewState)), extent, fit)
  }

  /** The view that centers a point in the uncovered part of the map, clear of small panels, too. */
  #viewForPoint(point: Point, resolution: number): ViewState {
    const target = { ...convertPoint(point, this.spatialReference), resolution }
    const { x, y } = toPixel(addCoverOffset(this.measureCover(), target), this.#size, target)
    const markerBox = {
      left: x - markerMargin,
      top: y - markerMargin,
      right: x + markerMargin,
      bottom: y + markerMargin,
    }
    const viewState = addCoverOffset(this.measureCover(markerBox), target)
    this.#centered = { point: target, viewState }
    return viewState
  }

  #boxOf({ xmin, ymin, xmax, ymax }: Extent, viewState: ViewState): Box {
    const { x: left, y: top } = toPixel(viewState, this.#size, { x: xmin, y: ymax })
    const { x: right, y: bottom } = toPixel(viewState, this.#size, { x: xmax, y: ymin })
    return { left, top, right, bottom }
  }

  #viewClearOf(cover: Cover, extent: Extent, fit: boolean): ViewState {
    const { x, y } = extent.getCenter()
    const { width, height } = uncoveredSize(this.#sizeOrDefault, cover)
    const resolution = Math.max(extent.getWidth() / width, extent.getHeight() / height)
    const scales = this.#scales
    if (resolution > 0)
      return addCoverOffset(cover, {
        x,
        y,
        resolution: fit ? scales.snapOut(resolution) : scales.snap(resolution),
      })
    // A point has no extent to fit: zoom in to the last level, or keep the resolution on a map without levels.
    return { x, y, resolution: this.#levels.at(-1)?.resolution ?? this.#loadedNavigator.target.resolution }
  }

  /** The current view at another resolution, zoomed around the center of the uncovered part of the map. */
  #viewAtResolution(resolution: number): ViewState {
    const cover = this.measureCover()
    return addCoverOffset(cover, { ...removeCoverOffset(cover, this.#loadedNavigator.target), resolution })
  }

  /** Call this before the map changes: returns the intended view, and notes what an open pop-up points to. */
  #captureIntendedView(target: ViewState): ViewSnapshot {
    if (
      !this.#intendedView ||
      !this.#adjustedView ||
      !this.#loadedNavigator.isSame(this.#adjustedView, target)
    ) {
      this.#intendedView = { viewState: target, size: this.#size, cover: this.#cover }
      this.#popupAnchor = null
    }
    const anchor = this.getPopupAnchor()
    // A point that the user has moved out of view doesn't have to stay visible.
    if (anchor)
      this.#popupAnchor = isInView(target, this.#size, convertPoint(anchor, this.spatialReference))
        ? anchor
        : null
    return this.#intendedView
  }

  /** The view that shows the intended one, and what the pop-up points to, clear of the panels that are open now. */
  #adjustToPanels(intended: ViewSnapshot): ViewState {
    this.#cover = this.measureCover()
    this.#positionCrosshair()
    const adjusted = adjustView(intended, this.#size, this.#cover)
    return (this.#adjustedView = this.#popupAnchor
      ? this.#shiftToReveal(this.#popupAnchor, adjusted)
      : adjusted)
  }

  /** Shifts a view just far enough for a point to be clear of all panels, small ones included. */
  #shiftToReveal(point: Point, viewState: ViewState): ViewState {
    const { x, y } = toPixel(viewState, this.#size, convertPoint(point, this.spatialReference))
    const box = {
      left: x - markerMargin,
      top: y - markerMargin,
      right: x + markerMargin,
      bottom: y + markerMargin,
    }
    const visible = this.visibleBoxFor(box)
    const getOvershoot = (position: number, start: number, length: number) => {
      const end = start + length
      return position < start
        ? position - start - markerMargin
        : position > end
          ? position - end + markerMargin
          : 0
    }
    const { resolution } = viewState
    return {
      x: viewState.x + getOvershoot(x, visible.left, visible.width) * resolution,
      y: viewState.y - getOvershoot(y, visible.top, visible.height) * resolution,
      resolution,
    }
  }

  /** The map's size, or a typical one as long as it has none. */
  get #sizeOrDefault(): Size {
    return this.#size.width && this.#size.height ? this.#size : { width: 400, height: 400 }
  }

  #homeView(fullExtent: Extent | null): ViewState {
    const { spatialReference: reference } = this
    const bounds = this.#viewport!.world.projection.getExtent() as [number, number, number, number] | null
    const extent =
      convertIfValid(reference, this.#options.extent) ??
      convertIfValid(reference, fullExtent) ??
      (bounds ? new Extent(...bounds, reference) : new Extent(-1, -1, 1, 1, reference))
    return this.#viewFromOptions({ ...this.#options, extent })
  }

  #showFirstView(view: MapView): void {
    const navigator = this.#loadedNavigator
    navigator.refresh(this.#viewFromOptions(view, navigator.settledView))
    const { settledView: viewState } = navigator
    if (view.cover) this.#intendedView = { viewState, size: this.#size, cover: view.cover }
    this.#adjustedView = viewState
  }

  /** `fallback` provides whatever the options leave out. */
  #viewFromOptions(
    { extent, center, zoom, scale, fitExtent = false }: MapView,
    fallback?: ViewState,
  ): ViewState {
    const reference = this.spatialReference
    const convertedExtent = convertIfValid(reference, extent)
    const viewState = convertedExtent ? this.#viewForExtent(convertedExtent, fitExtent) : fallback!
    const point = center && attempt(() => convertPoint(center, reference))
    // Coordinates outside the range of their projection don't convert to finite numbers.
    const newCenter = point && Number.isFinite(point.x + point.y) ? point : viewState
    const requestedLevel = Math.min(
      this.getMaxZoom(),
      Math.max(this.getMinZoom(), Number(zoom ?? Number.NaN)),
    )
    const level = this.#levels.find((entry) => entry.level === requestedLevel)
    const resolution =
      level?.resolution ??
      (Number(scale) > 0 ? this.#scales.resolutionOf(Number(scale)) : viewState.resolution)
    const isExtentUnchanged = newCenter === viewState && resolution === viewState.resolution
    if (!isExtentUnchanged || this.#size.width) this.#pendingView = null
    else if (convertedExtent) this.#pendingView = { extent: convertedExtent, fit: fitExtent }
    return { x: newCenter.x, y: newCenter.y, resolution }
  }

  #startInput(navigator: Navigator): void {
    const { surface } = this
    const pointers = new Pointers(surface, this, navigator, {
      pointAt: (pixel) => {
        const { x, y } = toCoordinate(navigator.currentView, this.#size, pixel)
        return new Point(x, y, this.spatialReference)
      },
      graphicAt: (pixel) => this.graphicAt(pixel),
      zoomToBox: (box, zoomOut) => void this.#move(() => this.#viewForBox(box, zoomOut)),
    })
    pointers.immediateClick = this.#immediateClick
    this.#pointers = pointers
    this.#handles.push(
      addKeyboardListeners(surface, this),
      listen(surface, 'focus', () => this.#positionCrosshair()),
    )
  }

  /** The view that fills the map with the box, or with `zoomOut` the one that shrinks the current view into it. */
  #viewForBox(box: DOMRectReadOnly, zoomOut: boolean): ViewState {
    const { settledView } = this.#loadedNavigator
    const { width, height } = this.#size
    const { x, y } = toCoordinate(settledView, this.#size, {
      x: box.x + box.width / 2,
      y: box.y + box.height / 2,
    })
    const fraction = Math.max(box.width / width, box.height / height)
    const resolution = settledView.resolution * (zoomOut ? 1 / fraction : fraction)
    return { x, y, resolution: this.#scales.snapOut(resolution) }
  }
}

let mapCount = 0

function convertIfValid(reference: SpatialReference, source: MapView['extent'] | null): Extent | null {
  const extent = source && (source instanceof Extent ? source : new Extent(source))
  const converted = extent && attempt(() => convertExtent(extent, reference))
  return converted && Number.isFinite(converted.getWidth() + converted.getHeight()) ? converted : null
}

/** Null if the coordinate system isn't supported. */
function attempt<T>(convert: () => T): T | null {
  try {
    return convert()
  } catch {
    return null
  }
}
