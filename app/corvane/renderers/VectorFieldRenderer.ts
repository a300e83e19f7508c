import Color from '../Color'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'
import type { VisualVariable } from './visualVariables'

const arrow = 'M 0,-12 L 6,-2 L 2,-3.5 L 2,12 L -2,12 L -2,-3.5 L -6,-2 Z'
const styles = { single_arrow: 'single_arrow', scalar: 'scalar' } as const

/** Draws marks that show the strength and direction of a flow. */
export default class VectorFieldRenderer extends Renderer {
  static readonly STYLE_SINGLE_ARROW = styles.single_arrow
  static readonly STYLE_SCALAR = styles.scalar

  readonly declaredClass = 'corvane.renderer.VectorFieldRenderer'
  readonly type = 'vectorField'
  /** Arrows, or circles that only show the strength. */
  style: keyof typeof styles
  /** Pixels from one mark to the next. */
  symbolTileSize: number
  defaultSymbol: MapSymbol

  /** `maxMagnitude` is the strongest flow. It has the largest mark, unless `json` says otherwise. */
  constructor(json: Partial<RendererJSON> = {}, maxMagnitude = 1) {
    super()
    this.style = json.style === styles.scalar ? 'scalar' : 'single_arrow'
    this.symbolTileSize = Number(json.symbolTileSize) || 40
    this.readCommon(json as RendererJSON)
    const color = Color.fromJson((json.color as number[]) ?? [20, 80, 160, 255])
    // The outline makes marks stand out from any background, dark or light.
    const outline = new SimpleLineSymbol('solid', new Color([255, 255, 255, 0.9]), 1)
    const symbol = new SimpleMarkerSymbol(this.style === 'scalar' ? 'circle' : 'path', 24, outline, color)
    if (this.style === 'single_arrow') symbol.path = arrow
    this.defaultSymbol = symbol
    const customVariables = this.visualVariables ?? []
    const defaults: VisualVariable[] = [
      {
        type: 'sizeInfo',
        field: 'Magnitude',
        minDataValue: 0,
        maxDataValue: maxMagnitude,
        minSize: 8,
        maxSize: 32,
      },
      ...(this.style === 'scalar' ? [] : [{ type: 'rotationInfo', field: 'Direction' } as const]),
    ]
    this.visualVariables = [
      ...customVariables,
      ...defaults.filter(({ type }) => !customVariables.some((variable) => variable.type === type)),
    ]
  }

  getSymbol(_graphic?: WithAttributes): MapSymbol {
    return this.defaultSymbol
  }

  toJson(): RendererJSON {
    const { type, style, symbolTileSize, defaultSymbol } = this
    return {
      type,
      style,
      symbolTileSize,
      color: defaultSymbol.color?.toJson(),
      ...this.commonJson(),
    }
  }
}
