import type { Attributes } from 'corvane/graphic'
import kindOf from 'corvane/layers/fieldKinds'
import fieldText, { type DescribedFields, type ValueFormat } from 'corvane/layers/fieldText'
import { localizeNumber } from 'kesto/utils/texts'

/** What the service tells of a task's layer. */
export interface LayerDefinition extends DescribedFields {
  fields?: (NonNullable<DescribedFields['fields']>[number] & { alias?: string })[] | null
  geometryType?: string | null
  displayField?: string | null
  type?: string
}

/** The values of a layer's fields as its charts write them. */
export default class FieldTexts {
  /** Decimals of the fields that have any. */
  #places = new Map<string, number>()
  /** Those of which the map's author says how many. */
  #asked = new Set<string>()

  constructor(
    private layer: LayerDefinition,
    features: { attributes: Attributes }[],
    /** By field name, how the web map's pop-ups write it. */
    private formats: Record<string, ValueFormat | undefined> = {},
  ) {
    for (const { name, type = '' } of layer.fields ?? []) {
      if (!/(Single|Double)$/.test(type)) continue
      const asked = formats[name]?.places ?? -1
      if (asked >= 0) this.#asked.add(name)
      this.#places.set(name, asked >= 0 ? asked : placesOf(features, name))
    }
  }

  alias(name: string): string {
    return this.#field(name)?.alias || name
  }

  /** The name of a category: a code's or a sub-type's, a date, a number, or the text itself. */
  category(name: string, value: string | number): string {
    const format = this.formats[name]
    const places = this.#places.get(name)
    if (places === undefined || this.#field(name)?.format)
      return fieldText({ [name]: value }, name, this.layer, format)
    return fieldText({ [name]: value }, name, this.layer, { digitSeparator: true, ...format, places })
  }

  value(name: string, value: number | null): string {
    if (value !== null && this.#field(name)?.format) return this.category(name, value)
    return localizeNumber(value, { places: this.#places.get(name) }) ?? ''
  }

  /** Averages have their own decimals, unless somebody has asked for some. */
  average(name: string, value: number | null): string {
    return this.#asked.has(name) ? this.value(name, value) : (localizeNumber(value) ?? '')
  }

  /** Sums without the digits that adding leaves behind. */
  round(name: string, value: number): number {
    return Number(value.toFixed(this.#places.get(name) ?? 2))
  }

  /** Averages with the decimals of their field, two where it has none, and more where some would look alike. */
  roundAverages(name: string, values: number[]): number[] {
    if (this.#asked.has(name)) return values.map((value) => this.round(name, value))
    const count = new Set(values.map((value) => value.toFixed(most))).size
    for (let places = this.#places.get(name) || 2; ; places++) {
      const rounded = values.map((value) => Number(value.toFixed(places)))
      if (places >= most || new Set(rounded).size === count) return rounded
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

const most = 6

/** As many decimals as the values have. */
function placesOf(features: { attributes: Attributes }[], name: string): number {
  let places = 0
  for (const { attributes } of features) {
    const value = attributes[name]
    if (typeof value !== 'number' || Number.isInteger(value)) continue
    // Twelve digits leave out what the computer's own way of counting adds.
    const digits = String(Number(value.toPrecision(12))).split('.')[1] ?? ''
    places = Math.max(places, /e/.test(digits) ? most : digits.length)
    if (places >= most) return most
  }
  return places
}
