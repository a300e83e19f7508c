import type Geometry from 'corvane/geometry/Geometry'
import Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import Draw from 'corvane/toolbars/draw'
import Control from 'toolkit/Control'
import symbolUtils from '../symbolUtils'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/drawBox.css'

/** The tools for each type of geometry, in display order: name, icon class, and text. */
const tools = {
  point: [['POINT', 'point-icon', 'point']],
  polyline: [
    ['LINE', 'line-icon', 'line'],
    ['POLYLINE', 'polyline-icon', 'polyline'],
    ['FREEHAND_POLYLINE', 'freehand-polyline-icon', 'freehandPolyline'],
  ],
  polygon: [
    ['TRIANGLE', 'triangle-icon', 'triangle'],
    ['EXTENT', 'extent-icon', 'extent'],
    ['CIRCLE', 'circle-icon', 'circle'],
    ['ELLIPSE', 'ellipse-icon', 'ellipse'],
    ['POLYGON', 'polygon-icon', 'polygon'],
    ['FREEHAND_POLYGON', 'freehand-polygon-icon', 'freehandPolygon'],
  ],
  text: [['TEXT', 'text-icon', 'text']],
} as const

export type CommonType = keyof typeof tools
export type GeoType = (typeof tools)[CommonType][number][0]

export interface DrawBoxOptions extends WidgetOptions {
  map?: CorvaneMap | null
  /** The types of geometry to offer tools for; points, lines, and areas by default. */
  types?: CommonType[] | null
  /** Exactly the tools to offer. Overrides `types`. */
  geoTypes?: GeoType[] | null
  pointSymbol?: MapSymbol | null
  polylineSymbol?: MapSymbol | null
  polygonSymbol?: MapSymbol | null
  textSymbol?: MapSymbol | null
  showClear?: boolean
  /** Whether each new graphic replaces the previous one. */
  keepOneGraphic?: boolean
  /** `false` keeps the tool active after a shape is finished. */
  deactivateAfterDrawing?: boolean
  drawLayerId?: string
  /** Texts that replace the default ones, such as the names of tools. */
  texts?: Partial<typeof kestoNls.drawBox>
}

interface Events {
  'icon-selected': [item: HTMLElement, geotype: GeoType, commontype: CommonType]
  'draw-end': [graphic: Graphic, geotype: GeoType, commontype: CommonType]
  clear: object
}

const buttonTemplates = Object.entries(tools).flatMap(([commontype, list]) =>
  list.map(
    ([geotype, icon, text]) =>
      `<button type="button" class="draw-item ${icon}" data-geotype="${geotype}" data-commontype="${commontype}"
        title="\${${text}}" aria-pressed="false" ${geotype === 'TEXT' ? 'data-attach-point="textIcon"' : ''}></button>`,
  ),
)

const template = `
<div>
  <div class="draw-items" data-attach-point="itemsNode">${buttonTemplates.join('')}</div>
  <button type="button" class="drawings-clear" data-attach-point="btnClear">\${clear}</button>
</div>`

/** A row of drawing tools, and a separate layer for what is drawn with them. */
export default class DrawBox extends Control<Events> {
  declaredClass = 'kesto.controls.DrawBox'
  nls = kestoNls.drawBox
  map: CorvaneMap | null = null
  types: CommonType[] | null
  geoTypes: GeoType[]
  pointSymbol: MapSymbol
  polylineSymbol: MapSymbol
  polygonSymbol: MapSymbol
  textSymbol: MapSymbol | null
  showClear: boolean
  keepOneGraphic: boolean
  deactivateAfterDrawing: boolean
  drawLayer: GraphicsLayer
  drawToolBar: Draw | null = null
  textIcon = this.attached('textIcon')
  btnClear = this.attached('btnClear')

  onIconSelected = this.hook<Events['icon-selected']>('icon-selected')
  onDrawEnd = this.hook<Events['draw-end']>('draw-end')
  onClear = this.hook('clear')

  /** The selected tool. Its button isn't pressed while another tool has the map's clicks. */
  #selectedItem: HTMLElement | null = null
  /** Whether `disableWebMapPopup` turned off the map's pop-ups. */
  #hasDisabledPopups = false
  #items = [...this.attached('itemsNode').children] as HTMLElement[]

  constructor(options: DrawBoxOptions = {}, node?: HTMLElement | string | null) {
    const texts = { ...kestoNls.drawBox, ...options.texts }
    super({ template, texts, baseClass: 'kesto-draw-box' }, node)
    applyWidgetOptions(this, options)
    const { types, geoTypes, drawLayerId } = options
    this.types = geoTypes?.length ? null : types?.length ? types : ['point', 'polyline', 'polygon']
    this.geoTypes = geoTypes?.length ? geoTypes : this.types!.flatMap(toolsOf)
    this.pointSymbol = options.pointSymbol ?? symbolUtils.getDefaultMarkerSymbol()
    this.polylineSymbol = options.polylineSymbol ?? symbolUtils.getDefaultLineSymbol()
    this.polygonSymbol = options.polygonSymbol ?? createDefaultFill()
    this.textSymbol = options.textSymbol ?? null
    this.showClear = options.showClear === true
    this.keepOneGraphic = options.keepOneGraphic ?? false
    this.deactivateAfterDrawing = options.deactivateAfterDrawing ?? true
    this.drawLayer = new GraphicsLayer(drawLayerId ? { id: drawLayerId } : {})

    for (const item of this.#items) {
      item.hidden = !this.geoTypes.includes(readTypes(item).geotype)
      this.listen(item, 'click', () => {
        if (item !== this.#selectedItem) this.#activate(item)
        else if (this.drawToolBar?.isReceivingClicks) this.deactivate()
        else this.drawToolBar?.resume()
      })
    }
    this.btnClear.hidden = !this.showClear
    this.listen(this.btnClear, 'click', () => this.clear())
    this.setMap(options.map)
  }

  setMap(map: CorvaneMap | null | undefined): void {
    if (!map) return
    this.map = map
    map.addLayer(this.drawLayer)
    const toolbar = new Draw(map, { node: this.domNode })
    this.drawToolBar = toolbar
    toolbar.setMarkerSymbol(this.pointSymbol)
    toolbar.setLineSymbol(this.polylineSymbol)
    toolbar.setFillSymbol(this.polygonSymbol)
    this.own(
      toolbar.on('active-change', ({ isReceivingClicks }) =>
        this.#updateButtons(isReceivingClicks ? this.#selectedItem : null),
      ),
    )
    this.own(toolbar.on('draw-end', ({ geometry }) => this.#handleDrawEnd(geometry)))
  }

  setPointSymbol(symbol: MapSymbol): void {
    this.pointSymbol = symbol
    this.drawToolBar?.setMarkerSymbol(symbol)
  }

  setLineSymbol(symbol: MapSymbol): void {
    this.polylineSymbol = symbol
    this.drawToolBar?.setLineSymbol(symbol)
  }

  setPolygonSymbol(symbol: MapSymbol): void {
    this.polygonSymbol = symbol
    this.drawToolBar?.setFillSymbol(symbol)
  }

  setTextSymbol(symbol: MapSymbol | null): void {
    this.textSymbol = symbol
  }

  /**
   * Also activates tools that aren't offered. `time` is when the user selected the tool: those activated since then
   * keep the map's clicks.
   */
  activate(geotype: GeoType, time?: number): void {
    const item = this.#items.find((each) => readTypes(each).geotype === geotype)
    if (item) this.#activate(item, time)
  }

  deactivate(): void {
    this.#selectedItem = null
    this.drawToolBar?.deactivate()
    if (this.#hasDisabledPopups) this.enableWebMapPopup()
  }

  clear(): void {
    this.drawLayer.clear()
    this.onClear()
  }

  reset(): void {
    this.deactivate()
    this.clear()
  }

  addGraphic(graphic: Graphic): void {
    if (this.keepOneGraphic) this.drawLayer.clear()
    this.drawLayer.add(graphic)
  }

  removeGraphic(graphic: Graphic): void {
    this.drawLayer.remove(graphic)
  }

  enableWebMapPopup(): void {
    this.#hasDisabledPopups = false
    this.map?.setInfoWindowOnClick(true)
  }

  /** Turns off the map's pop-ups until the tools are deactivated. */
  disableWebMapPopup(): void {
    this.#hasDisabledPopups = true
    this.map?.setInfoWindowOnClick(false)
  }

  override destroy(): void {
    this.deactivate()
    this.map?.removeLayer(this.drawLayer)
    this.map = this.drawToolBar = null
    super.destroy()
  }

  #updateButtons(activeItem: HTMLElement | null): void {
    for (const item of this.#items) {
      item.classList.toggle('kesto-state-active', item === activeItem)
      item.ariaPressed = String(item === activeItem)
    }
  }

  #activate(item: HTMLElement, time?: number): void {
    const { geotype, commontype } = readTypes(item)
    this.#selectedItem = item
    this.drawToolBar?.activate(geotype === 'TEXT' ? Draw.POINT : Draw[geotype], {}, time)
    this.onIconSelected(item, geotype, commontype)
  }

  #handleDrawEnd(shape: Geometry): void {
    const item = this.#selectedItem
    if (!item) return
    const { geotype, commontype } = readTypes(item)
    const geometry = shape.type === 'extent' ? Polygon.fromExtent(shape.getExtent()!) : shape
    const graphic = new Graphic(geometry, this.#symbolOf(geometry, commontype))
    this.addGraphic(graphic)
    if (this.deactivateAfterDrawing) this.deactivate()
    this.onDrawEnd(graphic, geotype, commontype)
  }

  #symbolOf({ type }: Geometry, commontype: CommonType): MapSymbol | null {
    if (type === 'polyline') return this.polylineSymbol
    if (type === 'polygon') return this.polygonSymbol
    return commontype === 'text' ? this.textSymbol : this.pointSymbol
  }
}

function toolsOf(type: CommonType): GeoType[] {
  return tools[type]?.map(([geotype]) => geotype) ?? []
}

function readTypes(item: HTMLElement): { geotype: GeoType; commontype: CommonType } {
  return item.dataset as { geotype: GeoType; commontype: CommonType }
}

function createDefaultFill(): SimpleFillSymbol {
  return symbolUtils.getDefaultFillSymbol().setColor([79, 129, 189, 128 / 255])
}
