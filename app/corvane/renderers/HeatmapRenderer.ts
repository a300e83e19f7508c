import { defaultHeatColors, type HeatColorOptions } from 'rules/drawing/heat'
import Color from '../Color'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

export type HeatColors = HeatColorOptions<Color>
export type HeatStop = NonNullable<HeatColors['colorStops']>[number]

/** Colors that show how dense points are, or how much of something there is around a location. */
export default class HeatmapRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.HeatmapRenderer'
  readonly type = 'heatmap'
  /** The field with the points' weights. Without it, each point counts as 1. */
  field?: string
  /** Pixels from a point to where slightly more than half of its intensity is left. */
  blurRadius: number
  colorStops: HeatStop[]
  colors: Color[]
  /** The intensities for the first and the last color. By default, the last color marks the densest location. */
  minPixelIntensity: number
  maxPixelIntensity: number | null
  /** Makes features clickable, and represents them wherever they are shown alone. */
  readonly #symbol = new SimpleMarkerSymbol()
  #peak = { resolution: 0, intensity: 0 }

  constructor(json: Partial<RendererJSON> = {}) {
    super()
    const colors = (json.colors ?? (json.colorStops ? [] : defaultHeatColors)) as number[][]
    this.field = (json.field as string) || undefined
    this.blurRadius = Number(json.blurRadius) || 10
    this.colorStops = ((json.colorStops ?? []) as (HeatStop & { color: number[] })[]).map((stop) => ({
      ...stop,
      color: Color.fromJson(stop.color)!,
    }))
    this.colors = colors.map((color) => Color.fromJson(color)!)
    this.minPixelIntensity = Number(json.minPixelIntensity) || 0
    this.maxPixelIntensity = Number(json.maxPixelIntensity) || null
  }

  override get drawsImage(): boolean {
    return true
  }

  override get usedFields(): unknown[] {
    return [this.field]
  }

  getSymbol(): SimpleMarkerSymbol {
    return this.#symbol
  }

  weightOf({ attributes }: WithAttributes): number {
    return this.field ? Math.max(0, Number(attributes[this.field]) || 0) : 1
  }

  /** The intensity for the last color at a resolution. `maxIntensity` is the highest intensity in a new image. */
  updatePeak(resolution: number, maxIntensity: number): number {
    if (this.maxPixelIntensity) return this.maxPixelIntensity
    // Keep the highest value so far, so that colors don't change whenever the map moves.
    const previous = this.#peak.resolution === resolution ? this.#peak.intensity : 0
    this.#peak = { resolution, intensity: Math.max(previous, maxIntensity) }
    return this.#peak.intensity
  }

  /** The intensity for the last color on the map as it was last drawn. */
  get peak(): number {
    return this.#peak.intensity
  }

  toJson(): RendererJSON {
    const { type, field, blurRadius, colorStops, colors, minPixelIntensity, maxPixelIntensity } = this
    return {
      type,
      field: field ?? null,
      blurRadius,
      minPixelIntensity,
      ...(maxPixelIntensity && { maxPixelIntensity }),
      ...(colorStops.length && {
        colorStops: colorStops.map((stop) => ({ ...stop, color: stop.color.toJson() })),
      }),
      ...(colors.length && { colors: colors.map((color) => color.toJson()) }),
    }
  }
}

export { heatRatios } from 'rules/drawing/heat'
