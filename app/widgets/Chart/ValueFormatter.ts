import type { Attributes } from 'corvane/graphic'
import kindOf from 'corvane/layers/fieldKinds'
import fieldText, { type DescribedFields, type ValueFormat } from 'corvane/layers/fieldText'
import { localizeNumber } from 'kesto/utils/texts'

/** The parts of a layer's description that charts use. */
export interface LayerDefinition extends DescribedFields {
  fields?: (NonNullable<DescribedFields['fields']>[number] & { alias?: string })[] | null
  geometryType?: string | null
  displayField?: string | null
  type?: string
}

/** Formats the values of a layer's fields for its charts. */
export default class ValueFormatter {
  /** The number of decimals, for fields that can have decimals. */
  #decimalPlaces = new Map<string, number>()
  /** Fields for which the map's author has set the number of decimals. */
  #configuredFields = new Set<string>()

  constructor(
    private layer: LayerDefinition,
    features: { attributes: Attributes }[],
    /** The formats in the web map's pop-ups, by field name. */
    private formats: Record<string, ValueFormat | undefined> = {},
  ) {
    for (const { name, type = '' } of layer.fields ?? []) {
      if (!/(Single|Double)$/.test(type)) continue
      const configuredPlaces = formats[name]?.places ?? -1
      if (configuredPlaces >= 0) this.#configuredFields.add(name)
      this.#decimalPlaces.set(
        name,
        configuredPlaces >= 0 ? configuredPlaces : countDecimalPlaces(features, name),
      )
    }
  }

  alias(name: string): string {
    return this.#field(name)?.alias || name
  }

  /** The text for a category: the name of a code or subtype, a date, a number, or the text itself. */
  category(name: string, value: string | number): string {
    const format = this.formats[name]
    const places = this.#decimalPlaces.get(name)
    if (places === undefined || this.#field(name)?.format)
      return fieldText({ [name]: value }, name, this.layer, format)
    return fieldText({ [name]: value }, name, this.layer, { digitSeparator: true, ...format, places })
  }

  value(name: string, value: number | null): string {
    if (value !== null && this.#field(name)?.format) return this.category(name, value)
    return localizeNumber(value, { places: this.#decimalPlaces.get(name) }) ?? ''
  }

  /** Averages have their own number of decimals, unless the map's author has set one. */
  average(name: string, value: number | null): string {
    return this.#configuredFields.has(name) ? this.value(name, value) : (localizeNumber(value) ?? '')
  }

  /** Rounds a sum, to remove floating-point errors. */
  round(name: string, value: number): number {
    return Number(value.toFixed(this.#decimalPlaces.get(name) ?? 2))
  }

  /**
   * Rounds averages to the decimals of their field, or two if it has none. They get more if some would look the same.
   */
  roundAverages(name: string, values: number[]): number[] {
    if (this.#configuredFields.has(name)) return values.map((value) => this.round(name, value))
    const count = new Set(values.map((value) => value.toFixed(maxDecimalPlaces))).size
    for (let places = this.#decimalPlaces.get(name) || 2; ; places++) {
      const rounded = values.map((value) => Number(value.toFixed(places)))
      if (places >= maxDecimalPlaces || new Set(rounded).size === count) return rounded
    }
  }

  isNumber(name: string): boolean {
    return kindOf(this.#field(name)?.type) === 'number'
  }

  isDate(name: string): boolean {
    return kindOf(this.#field(name)?.type) === 'date'
  }

  #field(name: string) {
    return this.layer.fields?.find((field) => field.name === name)
  }
}

const maxDecimalPlaces = 6

/** The largest number of decimals in the values. */
function countDecimalPlaces(features: { attributes: Attributes }[], name: string): number {
  const values = features.flatMap(({ attributes }) =>
    Number.isFinite(attributes[name]) ? attributes[name] : [],
  )
  const largest = (values as number[]).reduce((max, value) => Math.max(max, Math.abs(value)), 0)
  // With six decimals, all densities of a few places in a large country would be 0.
  const maxPlaces = Math.min(20, Math.max(maxDecimalPlaces, 3 - Math.ceil(Math.log10(largest || 1))))
  let places = 0
  for (const value of values as number[]) {
    if (Number.isInteger(value)) continue
    // Twelve digits are few enough to drop floating-point errors.
    const [mantissa = '', exponent = 0] = String(Number(value.toPrecision(12))).split('e')
    places = Math.max(places, (mantissa.split('.')[1] ?? '').length - Number(exponent))
    if (places >= maxPlaces) return maxPlaces
  }
  return places
}
