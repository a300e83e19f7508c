/*
 * Picks a feature's symbol by computing a number from its attributes and finding the class whose
 * range holds it. An instance starts either from a default symbol and a field, with classes added
 * through `addBreak`, or from stored JSON that already lists them. Lookups run from `getSymbol`
 * through `getBreakInfo` to `_valueIn` and read the current properties each time, so changes to
 * the field, the classes or the normalization take effect at the next call. `toJson` converts back
 * to the stored form, in which normalization types have other names than here.
 */
import { measure, normalizations, rangeOf, rangesIn, type StoredRanges } from 'rules/drawing/classes'
import { fromJson } from '../symbols/jsonUtils'
import MapSymbol, { type SymbolJSON } from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, symbolJson, type WithAttributes } from './Renderer'
import type { AttributeField } from './UniqueValueRenderer'

export interface ClassBreakInfo {
  minValue: number
  maxValue: number
  /** The services' name for `maxValue`, in classes that a task has created. */
  classMaxValue?: number
  symbol: MapSymbol | null
  label?: string
  description?: string
}

export { normalizations }
export type NormalizationType = keyof typeof normalizations

/** A symbol for each range of values. */
export default class ClassBreaksRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.ClassBreaksRenderer'
  readonly type = 'classBreaks'
  defaultSymbol: MapSymbol | null = null
  defaultLabel: string | null = null
  attributeField?: AttributeField
  normalizationType: NormalizationType | null = null
  normalizationField?: string
  normalizationTotal?: number
  classificationMethod?: string
  /** From the lowest class to the highest. */
  infos: ClassBreakInfo[] = []
  /** Whether a value on the border of two classes belongs to the lower one. */
  isMaxInclusive = true

  constructor(symbolOrJson: MapSymbol | RendererJSON | null, attributeField?: AttributeField) {
    super()
    // Null counts as a missing default symbol, not as JSON. This path skips `readCommon`, so such
    // a renderer starts without visual variables.
    if (!symbolOrJson || symbolOrJson instanceof MapSymbol) {
      this.defaultSymbol = symbolOrJson
      this.attributeField = attributeField
      return
    }
    const { field, normalizationType, normalizationField, normalizationTotal, classificationMethod } =
      symbolOrJson
    this.attributeField = field as string
    // JSON holds the stored name, while this property holds the matching key of `normalizations`.
    this.normalizationType = normalizationOf(normalizationType)
    this.normalizationField = (normalizationField as string) ?? undefined
    this.normalizationTotal = (normalizationTotal as number) ?? undefined
    this.classificationMethod = (classificationMethod as string) ?? undefined
    this.defaultSymbol = fromJson(symbolOrJson.defaultSymbol as SymbolJSON)
    this.defaultLabel = (symbolOrJson.defaultLabel as string) ?? null
    this.infos = rangesIn(symbolOrJson as StoredRanges<{ symbol: SymbolJSON }>).map(
      ({ symbol, ...info }) => ({
        ...info,
        symbol: fromJson(symbol),
      }),
    )
    this.readCommon(symbolOrJson)
  }

  /**
   * Appends without sorting, so add classes from the lowest to the highest to keep the order that
   * `infos` promises. A class passed as an object is kept as is, not copied, so later changes to
   * it affect the renderer.
   */
  addBreak(minValue: number | ClassBreakInfo, maxValue?: number, symbol?: MapSymbol | null): void {
    this.infos.push(
      typeof minValue === 'object' ? minValue : { minValue, maxValue: maxValue!, symbol: symbol ?? null },
    )
  }

  setMaxInclusive(inclusive: boolean): void {
    this.isMaxInclusive = inclusive
  }

  getBreakInfo(graphic: WithAttributes): ClassBreakInfo | undefined {
    return rangeOf(this.infos, this._valueIn(graphic), this.isMaxInclusive)
  }

  getSymbol(graphic: WithAttributes): MapSymbol | null {
    // The default symbol serves two cases: no class matches, or the matching class has a null
    // symbol.
    return this.getBreakInfo(graphic)?.symbol ?? this.defaultSymbol
  }

  override get usedFields(): unknown[] {
    return [this.attributeField, this.normalizationField, ...super.usedFields]
  }

  toJson(): RendererJSON {
    const { type, attributeField, infos, normalizationType, normalizationField, normalizationTotal } = this
    const { classificationMethod, defaultLabel } = this
    // Undefined when there are no classes, which the `isFinite` check below leaves out just like
    // an infinite minimum. Classes 0 to 10 and 10 to 20 give a `minValue` of 0, then
    // `classMinValue` 0 with `classMaxValue` 10, and 10 with 20.
    const lowest = infos[0]?.minValue
    return {
      type,
      field: typeof attributeField === 'string' ? attributeField : null,
      // JSON can't store infinity.
      ...(Number.isFinite(lowest) && { minValue: lowest }),
      ...(normalizationType && { normalizationType: normalizations[normalizationType] }),
      normalizationField,
      normalizationTotal,
      classificationMethod,
      defaultLabel,
      defaultSymbol: symbolJson(this.defaultSymbol),
      classBreakInfos: infos.map(({ minValue, maxValue, classMaxValue: _, symbol, ...rest }) => ({
        ...rest,
        ...(Number.isFinite(minValue) && { classMinValue: minValue }),
        classMaxValue: maxValue,
        symbol: symbolJson(symbol),
      })),
      ...this.commonJson(),
    }
  }

  /** The number that a feature is classified by. */
  _valueIn(graphic: WithAttributes): number | null {
    const { attributeField: field, normalizationType, normalizationField, normalizationTotal } = this
    // Translates the key back to its stored name, the form in which `toJson` writes it too.
    const type = normalizationType && normalizations[normalizationType]
    return measure({ field, normalizationType: type, normalizationField, normalizationTotal }, graphic)
  }
}

/**
 * Looks up the key for a stored name, the reverse of indexing `normalizations`. An unknown or
 * missing name gives null, so the renderer then has no normalization type.
 */
function normalizationOf(name: unknown): NormalizationType | null {
  const types = Object.keys(normalizations) as NormalizationType[]
  return types.find((type) => normalizations[type] === name) ?? null
}
