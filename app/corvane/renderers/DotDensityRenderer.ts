import Color from '../Color'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import Renderer, { type RendererJSON, symbolJson, type WithAttributes } from './Renderer'

export interface DotField {
  name: string
  alias?: string
  color: Color
}

export interface DotLegendOptions {
  backgroundColor?: Color | null
  outline?: SimpleLineSymbol | null
  valueUnit?: string
  /** How much of a legend swatch the dots cover, in percent. */
  dotCoverage?: number
}

/** Scatters dots over areas, in a separate color for each field. Each dot stands for a certain amount. */
export default class DotDensityRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.DotDensityRenderer'
  readonly type = 'dotDensity'
  /** The amount that one dot stands for. */
  dotValue: number
  /** Pixels. */
  dotSize: number
  fields: DotField[]
  backgroundColor: Color | null
  outline: SimpleLineSymbol | null
  legendOptions?: DotLegendOptions
  readonly #symbol: SimpleFillSymbol

  constructor(json: Partial<RendererJSON> = {}) {
    super()
    const { backgroundColor, outline, ...options } = (json.legendOptions ?? {}) as Record<string, unknown>
    this.dotValue = Number(json.dotValue) || 1
    this.dotSize = Number(json.dotSize) || 2
    this.fields = ((json.fields ?? []) as (DotField & { color: number[] })[]).map((field) => ({
      ...field,
      color: Color.fromJson(field.color)!,
    }))
    this.backgroundColor = Color.fromJson(json.backgroundColor as number[] | null)
    this.outline = createLine(json.outline)
    if (json.legendOptions)
      this.legendOptions = {
        ...options,
        ...(!!backgroundColor && { backgroundColor: Color.fromJson(backgroundColor as number[]) }),
        ...(!!outline && { outline: createLine(outline) }),
      }
    // Areas need a fill, so that users can click them anywhere, not only on a dot.
    this.#symbol = new SimpleFillSymbol('solid', this.outline, this.backgroundColor ?? [0, 0, 0, 0])
  }

  override get drawsImage(): boolean {
    return true
  }

  override get usedFields(): unknown[] {
    return this.fields.map(({ name }) => name)
  }

  getSymbol(): SimpleFillSymbol {
    return this.#symbol
  }

  /** The number of dots that a feature has for each field. */
  countsOf({ attributes }: WithAttributes): number[] {
    return this.fields.map(({ name }) =>
      Math.max(0, Math.round((Number(attributes[name]) || 0) / this.dotValue)),
    )
  }

  toJson(): RendererJSON {
    const { type, dotValue, dotSize, fields, backgroundColor, outline, legendOptions } = this
    return {
      type,
      dotValue,
      dotSize,
      fields: fields.map((field) => ({ ...field, color: field.color.toJson() })),
      backgroundColor: backgroundColor?.toJson() ?? null,
      outline: symbolJson(outline),
      ...(legendOptions && {
        legendOptions: {
          ...legendOptions,
          ...(legendOptions.backgroundColor && { backgroundColor: legendOptions.backgroundColor.toJson() }),
          ...(legendOptions.outline && { outline: legendOptions.outline.toJson() }),
        },
      }),
    }
  }
}

function createLine(json: unknown): SimpleLineSymbol | null {
  return json ? new SimpleLineSymbol(json as never) : null
}
