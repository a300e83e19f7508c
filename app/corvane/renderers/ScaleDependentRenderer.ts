import type MapSymbol from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

/** A renderer and its range, in zoom levels or scale denominators. A scale of 0 means no limit. */
export interface RendererRange {
  renderer: Renderer | null
  /** The limit that is farther out. */
  minScale?: number
  maxScale?: number
  minZoom?: number
  maxZoom?: number
}

/** Uses other renderers, each for a range of scales or zoom levels. */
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

  /** The renderer for a zoom level or a scale, depending on `rangeType`; null outside all ranges. */
  getRenderer(zoomOrScale: number): Renderer | null {
    const isInRange = ({ minScale, maxScale, minZoom, maxZoom }: RendererRange) =>
      this.rangeType === 'zoom'
        ? zoomOrScale >= (minZoom ?? 0) && zoomOrScale <= (maxZoom ?? Infinity)
        : zoomOrScale <= (minScale || Infinity) && zoomOrScale > (maxScale || 0)
    return this.rendererInfos.find(isInRange)?.renderer ?? null
  }

  override get usedFields(): unknown[] {
    return this.rendererInfos.flatMap(({ renderer }) => renderer?.usedFields ?? [])
  }

  /** Without a map there is no scale, so this uses the closest range. */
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
