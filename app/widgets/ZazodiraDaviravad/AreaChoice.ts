import corvaneConfig from 'corvane/config'
import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import { normalize } from 'corvane/geometry/normalizeUtils'
import type Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import jsapi from 'corvane/nls/jsapi'
import GeometryService from 'corvane/tasks/GeometryService'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import DrawBox from 'kesto/controls/DrawBox'
import Control from 'toolkit/Control'
import changeTexts from 'toolkit/changeTexts'
import type Handle from 'toolkit/Handle'
import type DashboardConfig from './DashboardConfig'
import type texts from './nls/strings.json'

const { defaults } = corvaneConfig
const modes = ['clearSpatialFilter', 'currentMapExtent', 'spatialFilter', 'censusBlock'] as const
type Mode = (typeof modes)[number]

const template = `
<ul>
  <li><button type="button" id="clearSpatialFilterLink" data-attach-point="clearSpatialFilter">\${noSpatialFilter}</button></li>
  <li><button type="button" id="currentMapExtentLink" data-attach-point="currentMapExtent">\${currentSelection}</button></li>
  <li><button type="button" id="spatialFilterLink" data-attach-point="spatialFilter">\${drawSelectionArea}</button></li>
  <li class="dynamicRow" data-attach-point="areasRow"><button type="button" id="censusBlockLink" data-attach-point="censusBlock">\${censusBlockGroup}</button>
    <p role="status" hidden data-attach-point="areasHint">\${areasHint}</p></li>
</ul>`

/** Where reports count: everywhere, in what the map shows, in an area that is drawn, or in areas of a layer. */
export default class AreaChoice extends Control<{ change: [] }> {
  mode: Mode = 'clearSpatialFilter'
  /** Draws areas and takes clicks, with marks of its own on the map. */
  #tool: DrawBox
  #extentWatch: Handle | null = null
  /** What the pointer says while areas are clicked. */
  #tip: Handle | null = null
  /** Where areas were clicked that haven't been found yet. */
  #clicks: Point[] = []
  /** The chosen areas by their object ids. */
  #areas = new Map<unknown, Graphic>()

  constructor(
    private map: CorvaneMap,
    private config: DashboardConfig,
    nls: typeof texts,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.#tool = this.own(new DrawBox({ map, geoTypes: ['POLYGON'] }))
    this.#tool.on('draw-end', (graphic, geotype) => this.#drawn(graphic, geotype === 'POINT'))
    const toolbar = this.#tool.drawToolBar!
    toolbar.on('work', ({ isAtWork }) => {
      const isClicked = isAtWork && this.mode === 'censusBlock'
      this.#tip?.remove()
      this.#tip = isClicked ? changeTexts(jsapi.toolbars.draw, { addPoint: () => nls.areasTip }) : null
      this.attached('areasHint').hidden = !isClicked
      // What has been drawn still counts.
      const waits = !isAtWork && !!toolbar._geometryType
      this.attached(this.mode).ariaPressed = String(!waits)
      this.domNode.classList.toggle('at-rest', waits)
    })
    this.attached('areasRow').hidden = config.includeGeographicFilter === 'false' || !config.selectUrl
    for (const mode of modes) this.listen(this.attached(mode), 'click', () => this.#choose(mode))
    this.own({ remove: () => this.#begin('clearSpatialFilter') })
    this.reset()
  }

  /** Everywhere again, and nothing on the map. */
  reset(): void {
    this.#begin('clearSpatialFilter')
  }

  /** The area as it is now; null for everywhere. */
  async find(signal: AbortSignal): Promise<Polygon | null> {
    if (this.mode === 'currentMapExtent') return inOneWorld(this.map.extent)
    for (let [click] = this.#clicks; click; [click] = this.#clicks) {
      const areas = await this.#areasAt(click)
      signal.throwIfAborted()
      this.#clicks.shift()
      for (const [id, area] of areas) this.#toggle(id, area)
    }
    const shapes = this.#tool.drawLayer.graphics.map(({ geometry }) => geometry!)
    if (shapes.length < 2) return shapes[0] ? inOneWorld(shapes[0]) : null
    const { geometryServiceURL: url } = this.config
    const service = url ? new GeometryService(url) : defaults.geometryService
    return (await service!.union(shapes)) as Polygon
  }

  /** Also begins the same anew, unless it waited for another tool. */
  #choose(mode: Mode): void {
    if (mode === this.mode && this.#tool.drawToolBar?.resume()) return
    this.#begin(mode)
    // One area is drawn, but several are clicked.
    this.#tool.deactivateAfterDrawing = mode === 'spatialFilter'
    if (mode === 'spatialFilter') this.#tool.activate('POLYGON')
    else if (mode === 'censusBlock') {
      this.#tool.activate('POINT')
      this.attached('areasHint').scrollIntoView({ block: 'nearest' })
    } else this.emit('change')
  }

  #begin(mode: Mode): void {
    this.mode = mode
    this.#clicks = []
    this.#areas.clear()
    this.#tool.reset()
    this.#extentWatch?.remove()
    this.#extentWatch =
      mode === 'currentMapExtent' ? this.map.on('extent-change', () => this.emit('change')) : null
    for (const each of modes) {
      this.attached(each).classList.toggle('current', each === mode)
      this.attached(each).ariaPressed = String(each === mode)
    }
  }

  #drawn(graphic: Graphic, isClick: boolean): void {
    if (isClick) {
      this.#tool.removeGraphic(graphic)
      this.#clicks.push(graphic.geometry as Point)
    }
    this.emit('change')
  }

  async #areasAt({ x, y, spatialReference }: Point): Promise<[id: unknown, area: Graphic][]> {
    const query = new Query({
      geometry: new Extent(x, y, x, y, spatialReference),
      returnGeometry: true,
      outFields: ['*'],
      outSpatialReference: this.map.spatialReference,
    })
    const { features, objectIdFieldName, fields } = await new QueryTask(this.config.selectUrl!).execute(query)
    // Older map services name it only by its type.
    const idField = objectIdFieldName ?? fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
    return features.map((area) => [area.attributes[idField ?? 'OBJECTID'], area])
  }

  /** A second click on an area takes it back. */
  #toggle(id: unknown, area: Graphic): void {
    const known = this.#areas.get(id)
    if (known) {
      this.#areas.delete(id)
      this.#tool.removeGraphic(known)
      return
    }
    this.#areas.set(id, area)
    this.#tool.addGraphic(area.setSymbol(this.#tool.polygonSymbol))
  }
}

/** Across the date line, a service looks on both sides of its world only if it is told so. */
function inOneWorld(area: Geometry): Polygon {
  const known = normalize(area)
  return known instanceof Extent ? Polygon.fromExtent(known) : (known as Polygon)
}
