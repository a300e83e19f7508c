import { type HeatColours, usualHeat } from 'rules/drawing/heat'
import Color from '../Color'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

export type HeatColors = HeatColours<Color>
export type HeatStop = NonNullable<HeatColors['colorStops']>[number]

/** Colours for how densely points lie, or for how much of something lies around a place. */
export default class HeatmapRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.HeatmapRenderer'
  readonly type = 'heatmap'
  /** How much a point counts; each is one without it. */
  field?: string
  /** Pixels from a point to where little more than half of it is left. */
  blurRadius: number
  colorStops: HeatStop[]
  colors: Color[]
  /** What adds up at a pixel to get the first and the last colour. Without the last, that is the densest place. */
  minPixelIntensity: number
  maxPixelIntensity: number | null
  /** What stands for a single feature wherever one is shown alone, and where it is clicked. */
  readonly #symbol = new SimpleMarkerSymbol()
  #peak = { resolution: 0, intensity: 0 }

  constructor(json: Partial<RendererJSON> = {}) {
    super()
    const colors = (json.colors ?? (json.colorStops ? [] : usualHeat)) as number[][]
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

  override get isPicture(): boolean {
    return true
  }

  override get fieldsRead(): unknown[] {
    return [this.field]
  }

  getSymbol(): SimpleMarkerSymbol {
    return this.#symbol
  }

  weightOf({ attributes }: WithAttributes): number {
    return this.field ? Math.max(0, Number(attributes[this.field]) || 0) : 1
  }

  /** What gets the last colour at a resolution, of which a new picture has shown so much. */
  peakAt(resolution: number, seen: number): number {
    if (this.maxPixelIntensity) return this.maxPixelIntensity
    // Colours mustn't jump with every picture of another place.
    const known = this.#peak.resolution === resolution ? this.#peak.intensity : 0
    this.#peak = { resolution, intensity: Math.max(known, seen) }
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
