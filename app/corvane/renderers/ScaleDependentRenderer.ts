import type MapSymbol from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

/** One renderer with where it holds: between scale denominators, of which 0 is no limit, or zoom levels. */
export interface RendererRange {
  renderer: Renderer | null
  /** The farther out. */
  minScale?: number
  maxScale?: number
  minZoom?: number
  maxZoom?: number
}

/** Has others for ranges of scales, or of zoom levels. */
export default class ScaleDependentRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.ScaleDependentRenderer'
  readonly type = 'scaleDependent'
  readonly rangeType: 'zoom' | 'scale'

  constructor(public rendererInfos: RendererRange[]) {
    super()
    this.rangeType = rendererInfos.some(({ minZoom, maxZoom }) => (minZoom ?? maxZoom) != null)
      ? 'zoom'
      : 'scale'
  }

  /** The one for a zoom level or a scale, as the ranges are; null beside all of them. */
  getRenderer(at: number): Renderer | null {
    const isIn = ({ minScale, maxScale, minZoom, maxZoom }: RendererRange) =>
      this.rangeType === 'zoom'
        ? at >= (minZoom ?? 0) && at <= (maxZoom ?? Infinity)
        : at <= (minScale || Infinity) && at > (maxScale || 0)
    return this.rendererInfos.find(isIn)?.renderer ?? null
  }

  override get fieldsRead(): unknown[] {
    return this.rendererInfos.flatMap(({ renderer }) => renderer?.fieldsRead ?? [])
  }

  /** Away from any map, as it is from nearby. */
  getSymbol(graphic: WithAttributes): MapSymbol | null {
    return this.rendererInfos.at(-1)?.renderer?.getSymbol(graphic) ?? null
  }

  toJson(): RendererJSON {
    const rendererInfos = this.rendererInfos.map((info) => ({
      ...info,
      renderer: info.renderer?.toJson() ?? null,
    }))
    return { type: this.type, rendererInfos }
  }
}
