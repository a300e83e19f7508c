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

/** Something on the map: a place, what is known of it, and how it is drawn. */
export default class Graphic {
  readonly declaredClass = 'corvane.Graphic'
  geometry: Geometry | null = null
  /** Its own; without one the layer's renderer gives it one. */
  symbol: MapSymbol | null
  attributes: Attributes
  infoTemplate: InfoTemplate | null
  /** Names of attributes that the page itself wrote as markup; templates take all others for plain text. */
  markup?: string[]
  visible = true
  /** Both are the layer's to set. */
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

  /** Also has a symbol that was changed inside drawn anew. */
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

  /** Its own or its layer's. */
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

  /** Draws it anew after its geometry or its symbol was changed in place. */
  draw(): this {
    this._shape?.drawing.reshape(this)
    this._shape?.drawing.restyle(this)
    return this
  }

  /** What it is on the map, none while it isn't drawn. */
  getShape(): DrawnShape | null {
    return this.visible && this._layer?.getMap() ? this._shape : null
  }

  /** What stands for an element of its own. */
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
