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
import { inReference, placeOf, whenKnown } from './inReference'
import followKeys from './Keyboard'
import MapSwitches from './MapSwitches'
import Navigator, { optional, rejected, type Stage } from './Navigator'
import type { MapOptions, View as MapView } from './options'
import Pointers from './Pointers'
import Scales, { type LevelOfDetail } from './Scales'
import {
  type Box,
  beside,
  type Choice,
  type Cover,
  freeSize,
  middleOf,
  nothing,
  type Size,
  type Stand,
  shows,
  standAgain,
  toCoordinate,
  toExtent,
  toPixel,
  zoomedAround,
} from './Stand'
import World from './World'

const interacting = 1
/** Pixels around a single place that have to be seen. */
const marker = 28

/** A map that can be looked at and moved: its element, where it stands, and what the user's hands do to it. */
export default abstract class NavigableMap extends MapSwitches {
  readonly id: string
  /** The element that the map was made in. */
  readonly container: HTMLElement
  /** The map's own element, in it; info windows and what else lies over the map go here. */
  readonly root: HTMLElement
  /** The drawing engine's map, for layers and toolbars of this interface only. */
  readonly engineMap: EngineMap
  /** Whether the world goes round. */
  readonly wrapAround180: boolean
  declare spatialReference: SpatialReference
  /** Where the map is at home, whatever it showed at first. */
  declare _initialExtent?: Extent

  /** How clicks are told apart; toolbars that draw by clicks want each at once. */
  readonly navigationManager = {
    setImmediateClick: (immediate: boolean) => {
      this.#immediateClick = immediate
      if (this.#pointers) this.#pointers.immediateClick = immediate
    },
    /** Passes on a click on something that lies over the map, of which two may be a double click. */
    click: (event: PointerEvent) => this.#pointers?.clicked(event),
    /** A browser's pointer event on something over the map, as the map would tell it. */
    _processTouchEvent: (event: PointerEvent) => this.#pointers?.recordOf(event),
  }

  /**
   * Tells what lies over the map's edges; whatever place the map is sent to shows beside that. Of what leaves room
   * around itself, it tells only what lies over a part that has to be seen.
   */
  measureCover: (shown?: Box) => Cover = () => nothing
  /** What it told last. */
  #cover = nothing
  /** All room for what comes later is made from there, and given back. */
  #chosen: Choice | null = null
  /** What a window on the map told of since. */
  #place: Point | null = null
  /** Where the map went to make it; when it stands elsewhere, somebody has moved it since. */
  #kept: Stand | null = null

  /** The last place that was shown beside what covers the map, and where the map stands for that. */
  #sent: { place: { x: number; y: number }; stand: Stand } | null = null

  readonly surface = document.createElement('div')
  #options: MapOptions
  #stage: (Stage & { size: Size }) | null = null
  #navigator: Navigator | null = null
  #pointers: Pointers | null = null
  #immediateClick = false
  #size: Size = { width: 0, height: 0 }
  #position = { x: 0, y: 0 }
  /** What was asked for while the map had no size. */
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
  /** The place that a window on the map tells about. */
  protected abstract pointedAt(): Point | null

  /** The map takes its place in the world, once it is known which coordinates and levels it has. */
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
      // All limits are the navigator's.
      minResolution: 1e-12,
      maxResolution: 1e12,
    })
    let moves = false
    const draw = ({ x, y, resolution }: Stand, moving: boolean) => {
      view.setCenter([x, y])
      view.setResolution(resolution)
      // Layers of many features are drawn anew when the map rests.
      if (moving !== moves) view.setHint(interacting, moving ? 1 : -1)
      moves = moving
    }
    this.#stage = {
      size: this.#size,
      scales: new Scales(world.metresPerUnit, levels, this.#options),
      world,
      draw,
    }
    this.#navigator = new Navigator(this.#stage, this, this.#homeStand(whole))
    const { settled } = this.#navigator
    this._initialExtent = this.#wished?.extent ?? toExtent(settled, this.#roomySize, reference)
    const { firstView } = this.#options
    if (firstView) this.#showFirst(firstView)
    this.engineMap.setView(view)
    this.#startInput(this.#navigator)
  }

  /** Takes the levels of a base map that comes late. Nothing that the user looks at leaves the map by that. */
  protected takeLevels(levels: LevelOfDetail[]): void {
    const [stage, navigator] = [this.#stage!, this.#here]
    stage.scales = new Scales(stage.world.metresPerUnit, levels, this.#options)
    const settle = () => {
      const { target } = navigator
      const resolution = stage.scales.snapOut(target.resolution)
      void navigator.go({ ...target, resolution }, config.defaults.map.zoomDuration)
    }
    // A hand that moves the map is left to end that.
    if (navigator.moving) this.once('extent-change', settle)
    else settle()
  }

  // Where the map stands

  get width(): number {
    return this.#size.width
  }

  get height(): number {
    return this.#size.height
  }

  /** Where the map's corner lies on the page. */
  get position(): { x: number; y: number } {
    const { left, top } = this.root.getBoundingClientRect()
    return { x: left + window.scrollX, y: top + window.scrollY }
  }

  /** Where the map will stand when it rests. */
  get _target(): Stand | undefined {
    return this.#navigator?.target
  }

  /** What the map shows; one object until that changes, as "extent-change" tells. */
  get extent(): Extent {
    return this.#navigator?.extent as Extent
  }

  /** What somebody put it to, and what lay over it then. To keep that in view it may have moved by itself since. */
  get chosenView(): { extent: Extent; cover: Cover } {
    const { stand, size, cover } = this.#chosenBefore(this.#here.target)
    return { extent: toExtent(stand, size, this.spatialReference), cover }
  }

  /** The part of the map that nothing covers, in its pixels. */
  get seenBox(): { left: number; top: number } & Size {
    return this.seenBoxFor()
  }

  /** The same, beside small panels, too, that lie over what has to be seen. */
  seenBoxFor(shown?: Box): { left: number; top: number } & Size {
    const cover = this.measureCover(shown)
    return { left: cover.left, top: cover.top, ...freeSize(this.#size, cover) }
  }

  /** The place in its middle. */
  get seenMiddle(): Point {
    const { left, top, width, height } = this.seenBox
    return this.toMap({ x: left + width / 2, y: top + height / 2 })
  }

  /** What people look at: the place that the map was sent to, while it stays there. */
  get lookedAt(): Point | null {
    const sent = this.#sent
    if (!sent || !this.#here.isSame(sent.stand, this.#here.target)) return null
    return new Point(sent.place.x, sent.place.y, this.spatialReference)
  }

  /** Whether it is on its way somewhere. */
  get isMoving(): boolean {
    return !!this.#navigator?.moving
  }

  /** What the user sees of the extent. */
  get seenExtent(): Extent {
    const { left, top, width, height } = this.seenBox
    if (width === this.width && height === this.height) return this.extent
    const start = this.toMap({ x: left, y: top + height })
    const end = this.toMap({ x: left + width, y: top })
    return new Extent(start.x, start.y, end.x, end.y, this.spatialReference)
  }

  /** Whether the user sees all of an extent: small panels may cover a part of it, too. */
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

  /** Pixels from the map's corner. While the map is on its way this counts from where it last stood. */
  toScreen(point: Point | { x: number; y: number }, fractions = false): ScreenPoint {
    const place = point instanceof Point ? placeOf(point, this.spatialReference) : point
    const { x, y } = toPixel(this.#here.settled, this.#size, place)
    return fractions ? new ScreenPoint(x, y) : new ScreenPoint(Math.round(x), Math.round(y))
  }

  toMap(pixel: { x: number; y: number }): Point {
    const { x, y } = toCoordinate(this.#here.settled, this.#size, pixel)
    return new Point(x, y, this.spatialReference)
  }

  /** The scale's denominator; of a level when one is given. */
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

  /** Pixels of one copy of the world, -1 on a map that doesn't repeat it. */
  _getFrameWidth(): number {
    const width = this.#stage?.world.width
    return width ? Math.round(width / this.#here.settled.resolution) : -1
  }

  // Moving it: each result resolves when the map stands there and has said so

  /**
   * Shows an extent at the level nearest to it, or with `fit` at one that shows all of it, beside what takes an edge of
   * the map. With `free` it does the former there too, the latter also beside small panels.
   */
  setExtent(extent: Extent, fit = false, free = false): Promise<void> {
    return this.#moveTo(extent, () => {
      const wished = inReference(extent, this.spatialReference)
      this.#wished = this.#size.width ? null : { extent: wished, fit }
      const stand = this.#standFor(wished, fit, free)
      if (fit) this.#sent = { place: this.#stage!.world.within(wished).getCenter(), stand }
      return stand
    })
  }

  /** Whether the map rests where `setExtent` takes it. */
  isAt(extent: Extent, fit = false, free = false): boolean {
    return this.#here.isAt(this.#standFor(inReference(extent, this.spatialReference), fit, free))
  }

  centerAt(point: Point): Promise<void> {
    return this.#moveTo(point, () => this.#standAt(point, this.#here.target.resolution))
  }

  centerAndZoom(point: Point, level: number): Promise<void> {
    return this.#moveTo(point, () => this.#standAt(point, this.#resolutionOf(level)))
  }

  setLevel(level: number): Promise<void> {
    return this.#move(() => this.#zoomedTo(this.#resolutionOf(level)))
  }

  /** Takes the nearest level on a map that has levels. */
  setScale(scale: number): Promise<void> {
    return this.#move(() => this.#zoomedTo(this.#scales.snap(this.#scales.resolutionOf(Number(scale)))))
  }

  /** Zooms by levels, or by halves and doubles on a map without them. */
  _extentUtil({ numLevels }: { numLevels: number }): Promise<void> {
    return this.zoomBy(numLevels)
  }

  /** Zooms by levels while what lies under `anchor` stays there. */
  zoomBy(levels: number, anchor?: ScreenPoint): Promise<void> {
    return this.#move(() => {
      const { target, shown } = this.#here
      const resolution = this.#scales.step(target.resolution, levels)
      // Without a change a pan that is under way goes on.
      if (resolution === target.resolution) return target
      return anchor ? zoomedAround(shown, this.#size, anchor, resolution) : this.#zoomedTo(resolution)
    })
  }

  /** Shows what lies this part of the map's width and height to the right and below. */
  panBy(right: number, down: number): Promise<void> {
    return this.#move(() => {
      const { x, y, resolution } = this.#here.target
      const { width, height } = this.#size
      return { x: x + right * width * resolution, y: y - down * height * resolution, resolution }
    })
  }

  /** What a click in the middle of what is seen does, for those who have no pointer. */
  clickMiddle(): void {
    const { left, top, width, height } = this.seenBox
    const corner = this.surface.getBoundingClientRect()
    const [clientX, clientY] = [corner.left + left + width / 2, corner.top + top + height / 2]
    const event = new PointerEvent('click', { clientX, clientY, pointerType: 'keyboard' })
    if (this.#pointers) this.onClick(this.#pointers.recordOf(event))
  }

  /** Where the cross stands that the keyboard clicks at. */
  #markMiddle(): void {
    const { left, top, width, height } = this.seenBox
    this.surface.style.setProperty('--middle-x', `${left + width / 2}px`)
    this.surface.style.setProperty('--middle-y', `${top + height / 2}px`)
  }

  setMapCursor(cursor: string): void {
    this.surface.style.cursor = cursor === 'default' ? '' : cursor
  }

  // Its room on the page

  /** To be called when something over the map's edges has come, gone or grown: what one looks at stays in view. */
  coverChanged(): void {
    const navigator = this.#navigator
    if (!navigator) return
    const { target } = navigator
    const to = this.#keepInView(this.#chosenBefore(target))
    if (!navigator.isSame(to, target)) void this.#go(to)
  }

  /** Takes the size that the page gives it, around the same middle. A map that is hidden keeps the one it had. */
  resize(): void {
    this.reposition()
    const { clientWidth: width, clientHeight: height } = this.root
    if (!width || !height || (width === this.#size.width && height === this.#size.height)) return
    const navigator = this.#navigator
    // A move that is under way is for where it ends.
    const chosen = navigator && this.#chosenBefore(navigator.target)
    navigator?.rest()
    this.#size = { width, height }
    this.engineMap.updateSize()
    if (!navigator || !chosen || !this.#stage) return
    this.#stage.size = this.#size
    const wished = this.#wished
    this.#wished = null
    const kept = this.#keepInView(chosen)
    navigator.refresh(wished ? this.#standFor(wished.extent, wished.fit) : kept)
    const lod = this.#scales.levelOf(navigator.settled.resolution)
    this.onResize(this.extent, width, height)
    this.onExtentChange(this.extent, { x: 0, y: 0 }, false, lod)
  }

  /** Finds out whether the map has another place on the page. */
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

  /** Moves to what lies in another coordinate system, perhaps after learning it. */
  #moveTo(place: Geometry | null | undefined, target: () => Stand): Promise<void> {
    if (!place) return rejected(new Error('The map can only be moved to a place.'))
    return optional(Promise.resolve(whenKnown([place.spatialReference], () => this.#move(target))))
  }

  #move(target: () => Stand): Promise<void> {
    try {
      this.#wished = null
      const to = target()
      // What came over the map a moment ago may not have been told of yet.
      this.#cover = this.measureCover()
      return this.#go(to)
    } catch (error) {
      return rejected(error as Error)
    }
  }

  #go(to: Stand): Promise<void> {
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

  #standFor(wished: Extent, fit: boolean, free = false): Stand {
    const { width, height } = this.#size
    const shape = wished.getWidth() / wished.getHeight() / (width / height)
    // What the map itself has shown may reach beyond the world, and is shown again as it was.
    const extent = !fit && Math.abs(shape - 1) < 1e-6 ? wished : this.#stage!.world.within(wished)
    const stand = this.#standBeside(fit ? this.measureCover() : nothing, extent, fit)
    if (!free) return stand
    if (!fit) return standAgain({ stand, size: this.#size, cover: nothing }, this.#size, this.measureCover())
    return this.#standBeside(this.measureCover(this.#boxOf(extent, stand)), extent, fit)
  }

  /** Shows a single place in the middle of what isn't covered, beside small panels, too. */
  #standAt(point: Point, resolution: number): Stand {
    const place = { ...placeOf(point, this.spatialReference), resolution }
    const { x, y } = toPixel(beside(this.measureCover(), place), this.#size, place)
    const around = { left: x - marker, top: y - marker, right: x + marker, bottom: y + marker }
    const stand = beside(this.measureCover(around), place)
    this.#sent = { place, stand }
    return stand
  }

  #boxOf({ xmin, ymin, xmax, ymax }: Extent, stand: Stand): Box {
    const { x: left, y: top } = toPixel(stand, this.#size, { x: xmin, y: ymax })
    const { x: right, y: bottom } = toPixel(stand, this.#size, { x: xmax, y: ymin })
    return { left, top, right, bottom }
  }

  #standBeside(cover: Cover, extent: Extent, fit: boolean): Stand {
    const { x, y } = extent.getCenter()
    const { width, height } = freeSize(this.#roomySize, cover)
    const resolution = Math.max(extent.getWidth() / width, extent.getHeight() / height)
    const scales = this.#scales
    if (resolution > 0)
      return beside(cover, { x, y, resolution: fit ? scales.snapOut(resolution) : scales.snap(resolution) })
    // A single place has no scale of its own: as close as the levels go, else as it is.
    return { x, y, resolution: this.#levels.at(-1)?.resolution ?? this.#here.target.resolution }
  }

  /** Another resolution around the middle of what the user sees. */
  #zoomedTo(resolution: number): Stand {
    const cover = this.measureCover()
    return beside(cover, { ...middleOf(cover, this.#here.target), resolution })
  }

  /** To be asked before the map changes: where somebody put it, and with a window on it, what that tells of. */
  #chosenBefore(target: Stand): Choice {
    if (!this.#chosen || !this.#kept || !this.#here.isSame(this.#kept, target)) {
      this.#chosen = { stand: target, size: this.#size, cover: this.#cover }
      this.#place = null
    }
    const place = this.pointedAt()
    // Who has moved the map away from it looks at something else.
    if (place) this.#place = shows(target, this.#size, placeOf(place, this.spatialReference)) ? place : null
    return this.#chosen
  }

  /** The stand at which they see both again, beside what covers the map now. */
  #keepInView(chosen: Choice): Stand {
    this.#cover = this.measureCover()
    this.#markMiddle()
    const kept = standAgain(chosen, this.#size, this.#cover)
    return (this.#kept = this.#place ? this.#uncovered(this.#place, kept) : kept)
  }

  /** Goes no farther than it takes to see a place beside small panels, too. */
  #uncovered(point: Point, stand: Stand): Stand {
    const { x, y } = toPixel(stand, this.#size, placeOf(point, this.spatialReference))
    const box = { left: x - marker, top: y - marker, right: x + marker, bottom: y + marker }
    const seen = this.seenBoxFor(box)
    const beyond = (at: number, start: number, length: number) => {
      const end = start + length
      return at < start ? at - start - marker : at > end ? at - end + marker : 0
    }
    const { resolution } = stand
    return {
      x: stand.x + beyond(x, seen.left, seen.width) * resolution,
      y: stand.y - beyond(y, seen.top, seen.height) * resolution,
      resolution,
    }
  }

  /** A map that is not on the page yet counts as one of a usual size. */
  get #roomySize(): Size {
    return this.#size.width && this.#size.height ? this.#size : { width: 400, height: 400 }
  }

  #homeStand(whole: Extent | null): Stand {
    const { spatialReference: reference } = this
    const bounds = this.#stage!.world.projection.getExtent() as [number, number, number, number] | null
    const extent =
      shownIn(reference, this.#options.extent) ??
      shownIn(reference, whole) ??
      (bounds ? new Extent(...bounds, reference) : new Extent(-1, -1, 1, 1, reference))
    return this.#standOf({ ...this.#options, extent })
  }

  #showFirst(view: MapView): void {
    const navigator = this.#here
    navigator.refresh(this.#standOf(view, navigator.settled))
    const { settled: stand } = navigator
    if (view.cover) this.#chosen = { stand, size: this.#size, cover: view.cover }
    this.#kept = stand
  }

  /** What a view doesn't name stays as it was before. */
  #standOf({ extent, center, zoom, scale, fitExtent = false }: MapView, before?: Stand): Stand {
    const reference = this.spatialReference
    const given = shownIn(reference, extent)
    const stand = given ? this.#standFor(given, fitExtent) : before!
    const place = center && attempt(() => placeOf(center, reference))
    // Coordinates that their own system doesn't reach to lie nowhere.
    const middle = place && Number.isFinite(place.x + place.y) ? place : stand
    const asked = Math.min(this.getMaxZoom(), Math.max(this.getMinZoom(), Number(zoom ?? Number.NaN)))
    const level = this.#levels.find((entry) => entry.level === asked)
    const resolution =
      level?.resolution ?? (Number(scale) > 0 ? this.#scales.resolutionOf(Number(scale)) : stand.resolution)
    const isExtentWhole = middle === stand && resolution === stand.resolution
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
      zoomToBox: (box, out) => void this.#move(() => this.#standForBox(box, out)),
    })
    pointers.immediateClick = this.#immediateClick
    this.#pointers = pointers
    this.#handles.push(
      followKeys(surface, this),
      listen(surface, 'focus', () => this.#markMiddle()),
    )
  }

  /** Fills the map with what a box shows; `out` shows the map's view in the box instead. */
  #standForBox(box: DOMRectReadOnly, out: boolean): Stand {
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

/** Null for a place in a system that can't be computed with. */
function attempt<T>(convert: () => T): T | null {
  try {
    return convert()
  } catch {
    return null
  }
}
