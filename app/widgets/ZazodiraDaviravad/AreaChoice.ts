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

/** Sets where reports are counted: everywhere, in the map's view, in a drawn area, or in areas of a layer. */
export default class AreaChoice extends Control<{ change: [] }> {
  mode: Mode = 'clearSpatialFilter'
  /** Draws areas, receives clicks, and shows the selected areas on the map. */
  #tool: DrawBox
  #extentListener: Handle | null = null
  /** Changes the text next to the pointer while the user selects areas. */
  #tooltipHandle: Handle | null = null
  /** Clicked locations whose areas haven't been found yet. */
  #pendingClicks: Point[] = []
  /** The selected areas by object ID. */
  #areas = new Map<unknown, Graphic>()

  constructor(
    private map: CorvaneMap,
    private config: DashboardConfig,
    nls: typeof texts,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.#tool = this.own(new DrawBox({ map, geoTypes: ['POLYGON'] }))
    this.#tool.on('draw-end', (graphic, geotype) => this.#handleDrawEnd(graphic, geotype === 'POINT'))
    const toolbar = this.#tool.drawToolBar!
    toolbar.on('active-change', ({ isReceivingClicks }) => {
      const isSelecting = isReceivingClicks && this.mode === 'censusBlock'
      this.#tooltipHandle?.remove()
      this.#tooltipHandle = isSelecting
        ? changeTexts(jsapi.toolbars.draw, { addPoint: () => nls.areasTip })
        : null
      this.attached('areasHint').hidden = !isSelecting
      // After the user has finished drawing, the area still applies.
      const isSuspended = !isReceivingClicks && !!toolbar._geometryType
      this.attached(this.mode).ariaPressed = String(!isSuspended)
      this.domNode.classList.toggle('at-rest', isSuspended)
    })
    this.attached('areasRow').hidden = config.includeGeographicFilter === 'false' || !config.selectUrl
    for (const mode of modes) this.listen(this.attached(mode), 'click', () => this.#selectMode(mode))
    this.own({ remove: () => this.#startMode('clearSpatialFilter') })
    this.reset()
  }

  /** Counts everywhere again, and removes all areas from the map. */
  reset(): void {
    this.#startMode('clearSpatialFilter')
  }

  /** Returns the current area, or null for everywhere. */
  async getArea(signal: AbortSignal): Promise<Polygon | null> {
    if (this.mode === 'currentMapExtent') return normalizeArea(this.map.extent)
    for (let [click] = this.#pendingClicks; click; [click] = this.#pendingClicks) {
      const areas = await this.#findAreas(click)
      signal.throwIfAborted()
      this.#pendingClicks.shift()
      for (const [id, area] of areas) this.#toggle(id, area)
    }
    const shapes = this.#tool.drawLayer.graphics.map(({ geometry }) => geometry!)
    if (shapes.length < 2) return shapes[0] ? normalizeArea(shapes[0]) : null
    const { geometryServiceURL: url } = this.config
    const service = url ? new GeometryService(url) : defaults.geometryService
    return (await service!.union(shapes)) as Polygon
  }

  /** Selecting the current mode again restarts it, or resumes it if another tool has interrupted it. */
  #selectMode(mode: Mode): void {
    if (mode === this.mode && this.#tool.drawToolBar?.resume()) return
    this.#startMode(mode)
    // Users draw a single area, but can click several.
    this.#tool.deactivateAfterDrawing = mode === 'spatialFilter'
    if (mode === 'spatialFilter') this.#tool.activate('POLYGON')
    else if (mode === 'censusBlock') {
      this.#tool.activate('POINT')
      this.attached('areasHint').scrollIntoView({ block: 'nearest' })
    } else this.emit('change')
  }

  #startMode(mode: Mode): void {
    this.mode = mode
    this.#pendingClicks = []
    this.#areas.clear()
    this.#tool.reset()
    this.#extentListener?.remove()
    this.#extentListener =
      mode === 'currentMapExtent' ? this.map.on('extent-change', () => this.emit('change')) : null
    for (const name of modes) {
      this.attached(name).classList.toggle('current', name === mode)
      this.attached(name).ariaPressed = String(name === mode)
    }
  }

  #handleDrawEnd(graphic: Graphic, isClick: boolean): void {
    if (isClick) {
      this.#tool.removeGraphic(graphic)
      this.#pendingClicks.push(graphic.geometry as Point)
    }
    this.emit('change')
  }

  async #findAreas({ x, y, spatialReference }: Point): Promise<[id: unknown, area: Graphic][]> {
    const query = new Query({
      geometry: new Extent(x, y, x, y, spatialReference),
      returnGeometry: true,
      outFields: ['*'],
      outSpatialReference: this.map.spatialReference,
    })
    const { features, objectIdFieldName, fields } = await new QueryTask(this.config.selectUrl!).execute(query)
    // Older map services identify the ID field only by its type.
    const idField = objectIdFieldName ?? fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
    return features.map((area) => [area.attributes[idField ?? 'OBJECTID'], area])
  }

  /** Selects an area, or removes it if it was already selected. */
  #toggle(id: unknown, area: Graphic): void {
    const selected = this.#areas.get(id)
    if (selected) {
      this.#areas.delete(id)
      this.#tool.removeGraphic(selected)
      return
    }
    this.#areas.set(id, area)
    this.#tool.addGraphic(area.setSymbol(this.#tool.polygonSymbol))
  }
}

/** Divides an area at the date line. Otherwise, services would only search on one side. */
function normalizeArea(area: Geometry): Polygon {
  const normalized = normalize(area)
  return normalized instanceof Extent ? Polygon.fromExtent(normalized) : (normalized as Polygon)
}
