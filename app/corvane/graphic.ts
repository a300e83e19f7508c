import type Geometry from './geometry/Geometry'
import GeometryBase, { type GeometryJSON } from './geometry/Geometry'
import { fromJson as geometryFromJson } from './geometry/jsonUtils'
import InfoTemplate, { type Content, type InfoTemplateJSON } from './InfoTemplate'
import type DrawnShape from './layers/drawing/DrawnShape'
import type ShapeNode from './layers/drawing/ShapeNode'
import type GraphicsLayer from './layers/GraphicsLayer'
import { fromJson as symbolFromJson } from './symbols/jsonUtils'
import type MapSymbol from './symbols/MapSymbol'
import type { SymbolJSON } from './symbols/MapSymbol'

export type Attributes = Record<string, unknown>

export interface GraphicJSON {
  geometry?: GeometryJSON | null
  symbol?: SymbolJSON | null
  attributes?: Attributes | null
  infoTemplate?: InfoTemplateJSON | null
}

/** A feature on the map: its geometry, its attributes, and how it is drawn. */
export default class Graphic {
  readonly declaredClass = 'corvane.Graphic'
  geometry: Geometry | null = null
  /** The graphic's own symbol. If it is null, the layer's renderer provides one. */
  symbol: MapSymbol | null
  attributes: Attributes
  infoTemplate: InfoTemplate | null
  /** Names of attributes that contain markup created by the page itself. Templates treat all others as plain text. */
  markup?: string[]
  visible = true
  /** Only the layer sets these two. */
  _layer: GraphicsLayer | null = null
  _shape: DrawnShape | null = null

  constructor(
    geometry: Geometry | GraphicJSON | null = null,
    symbol: MapSymbol | null = null,
    attributes: Attributes | null = null,
    infoTemplate: InfoTemplate | null = null,
  ) {
    if (!geometry || geometry instanceof GeometryBase) {
      this.geometry = geometry
      this.symbol = symbol
      this.attributes = attributes ?? {}
      this.infoTemplate = infoTemplate
    } else {
      const json = geometry
      this.geometry = json.geometry ? geometryFromJson(json.geometry) : null
      this.symbol = symbolFromJson(json.symbol)
      this.attributes = json.attributes ?? {}
      this.infoTemplate = json.infoTemplate ? new InfoTemplate(json.infoTemplate) : null
    }
  }

  getLayer(): GraphicsLayer | null {
    return this._layer
  }

  setGeometry(geometry: Geometry | null): this {
    this.geometry = geometry
    this._shape?.drawing.reshape(this)
    return this
  }

  /** Call this to redraw a symbol that was changed in place, too. */
  setSymbol(symbol: MapSymbol | null): this {
    this.symbol = symbol
    this._shape?.drawing.restyle(this)
    return this
  }

  setAttributes(attributes: Attributes): this {
    this.attributes = attributes
    this._shape?.drawing.restyle(this)
    return this
  }

  setInfoTemplate(infoTemplate: InfoTemplate | null): this {
    this.infoTemplate = infoTemplate
    return this
  }

  /** The graphic's own template, or that of its layer. */
  getInfoTemplate(): InfoTemplate | null {
    return this.infoTemplate ?? this._layer?.infoTemplate ?? null
  }

  getTitle(): Content {
    return this.getInfoTemplate()?.getTitle(this) ?? ''
  }

  getContent(): Content {
    return this.getInfoTemplate()?.getContent(this) ?? ''
  }

  show(): void {
    this.visible = true
    this._shape?.drawing.restyle(this)
  }

  hide(): void {
    this.visible = false
    this._shape?.drawing.restyle(this)
  }

  /** Redraws the graphic after its geometry or symbol was changed in place. */
  draw(): this {
    this._shape?.drawing.reshape(this)
    this._shape?.drawing.restyle(this)
    return this
  }

  /** The graphic's shape on the map, or null while it isn't drawn. */
  getShape(): DrawnShape | null {
    return this.visible && this._layer?.getMap() ? this._shape : null
  }

  /** Stands in for the graphic's DOM element: graphics have none, because they are drawn on a canvas. */
  getNode(): ShapeNode | null {
    return this.getShape()?.getEventSource() ?? null
  }

  toJson(): GraphicJSON {
    const { geometry, symbol, attributes, infoTemplate } = this
    return {
      ...(geometry && { geometry: geometry.toJson() }),
      attributes,
      ...(symbol && { symbol: symbol.toJson() }),
      ...(infoTemplate && { infoTemplate: infoTemplate.toJson() }),
    }
  }
}
