import { fromJson } from '../symbols/jsonUtils'
import MapSymbol, { type SymbolJSON } from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, symbolJson, valueIn, type WithAttributes } from './Renderer'
import type { AttributeField } from './UniqueValueRenderer'

export interface ClassBreakInfo {
  minValue: number
  maxValue: number
  symbol: MapSymbol | null
  label?: string
  description?: string
}

/** By the services' names. */
export const normalizations = {
  field: 'corvaneNormalizeByField',
  log: 'corvaneNormalizeByLog',
  'percent-of-total': 'corvaneNormalizeByPercentOfTotal',
} as const
export type NormalizationType = keyof typeof normalizations

/** A symbol for each range of a number. */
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

  constructor(value: MapSymbol | RendererJSON | null, attributeField?: AttributeField) {
    super()
    if (!value || value instanceof MapSymbol) {
      this.defaultSymbol = value
      this.attributeField = attributeField
      return
    }
    const { field, normalizationType, normalizationField, normalizationTotal, classificationMethod } = value
    this.attributeField = field as string
    this.normalizationType = normalizationOf(normalizationType)
    this.normalizationField = (normalizationField as string) ?? undefined
    this.normalizationTotal = (normalizationTotal as number) ?? undefined
    this.classificationMethod = (classificationMethod as string) ?? undefined
    this.defaultSymbol = fromJson(value.defaultSymbol as SymbolJSON)
    this.defaultLabel = (value.defaultLabel as string) ?? null
    let lowest = Number(value.minValue ?? Number.NEGATIVE_INFINITY)
    for (const info of (value.classBreakInfos ?? []) as Record<string, unknown>[]) {
      const { classMinValue, classMaxValue, symbol, ...rest } = info
      const maxValue = Number(classMaxValue)
      const minValue = Number(classMinValue ?? lowest)
      this.infos.push({ ...rest, minValue, maxValue, symbol: fromJson(symbol as SymbolJSON) })
      lowest = maxValue
    }
    this.readCommon(value)
  }

  addBreak(minValue: number | ClassBreakInfo, maxValue?: number, symbol?: MapSymbol | null): void {
    this.infos.push(
      typeof minValue === 'object' ? minValue : { minValue, maxValue: maxValue!, symbol: symbol ?? null },
    )
  }

  setMaxInclusive(inclusive: boolean): void {
    this.isMaxInclusive = inclusive
  }

  getBreakInfo(graphic: WithAttributes): ClassBreakInfo | undefined {
    const value = this._valueIn(graphic)
    if (value == null) return undefined
    return this.infos.find(
      ({ minValue, maxValue }) =>
        value >= minValue && (this.isMaxInclusive ? value <= maxValue : value < maxValue),
    )
  }

  getSymbol(graphic: WithAttributes): MapSymbol | null {
    return this.getBreakInfo(graphic)?.symbol ?? this.defaultSymbol
  }

  override get fieldsRead(): unknown[] {
    return [this.attributeField, this.normalizationField, ...super.fieldsRead]
  }

  toJson(): RendererJSON {
    const { type, attributeField, infos, normalizationType, normalizationField, normalizationTotal } = this
    const { classificationMethod, defaultLabel } = this
    const lowest = infos[0]?.minValue
    return {
      type,
      field: typeof attributeField === 'string' ? attributeField : null,
      // Infinity has no form in JSON.
      ...(Number.isFinite(lowest) && { minValue: lowest }),
      ...(normalizationType && { normalizationType: normalizations[normalizationType] }),
      normalizationField,
      normalizationTotal,
      classificationMethod,
      defaultLabel,
      defaultSymbol: symbolJson(this.defaultSymbol),
      classBreakInfos: infos.map(({ minValue, maxValue, symbol, ...rest }) => ({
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
    const raw = valueIn(this.attributeField, graphic)
    if (raw == null || raw === '' || Number.isNaN(Number(raw))) return null
    const value = Number(raw)
    switch (this.normalizationType) {
      case 'log':
        return value > 0 ? Math.log10(value) : null
      case 'percent-of-total':
        return this.normalizationTotal ? (value / this.normalizationTotal) * 100 : null
      case 'field': {
        const whole = Number(valueIn(this.normalizationField, graphic))
        return whole ? value / whole : null
      }
    }
    return value
  }
}

function normalizationOf(name: unknown): NormalizationType | null {
  const types = Object.keys(normalizations) as NormalizationType[]
  return types.find((type) => normalizations[type] === name) ?? null
}
