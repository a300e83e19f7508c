import type Geometry from './geometry/Geometry'
import type InfoTemplate from './InfoTemplate'
import type GraphicsLayer from './layers/GraphicsLayer'
import type MapSymbol from './symbols/MapSymbol'

export type Attributes = Record<string, unknown>

export default class Graphic {
  readonly declaredClass = 'corvane.Graphic'
  visible = true
  _layer: GraphicsLayer | null = null

  constructor(
    public geometry: Geometry | null = null,
    public symbol: MapSymbol | null = null,
    public attributes: Attributes = {},
    public infoTemplate: InfoTemplate | null = null,
  ) {}

  getLayer(): GraphicsLayer | null {
    return this._layer
  }
}
