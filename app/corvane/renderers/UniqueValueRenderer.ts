/*
 * Picks a symbol for a feature by joining its field values into one text key and looking that key
 * up in an index of the listed values. The constructor takes either a default symbol with field
 * names or the services' JSON, and `toJson` writes the JSON form again. `getSymbol` goes through
 * `getUniqueValueInfo`, which builds the index on the first lookup and keeps it while `infos` is
 * the same array with the same length.
 */
import { byValue, defaultDelimiter, getClassKey } from 'rules/drawing/classes'
import { fromJson } from '../symbols/jsonUtils'
import MapSymbol, { type SymbolJSON } from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, symbolJson, type WithAttributes } from './Renderer'

export interface UniqueValueInfo {
  value: string | number
  symbol: MapSymbol | null
  label?: string
  description?: string
}

export type AttributeField = string | ((graphic: WithAttributes) => unknown)

/** A symbol for each value of a field, or for each combination of values in up to three fields. */
export default class UniqueValueRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.UniqueValueRenderer'
  readonly type = 'uniqueValue'
  defaultSymbol: MapSymbol | null = null
  defaultLabel: string | null = null
  attributeField?: AttributeField
  attributeField2?: string
  attributeField3?: string
  fieldDelimiter = defaultDelimiter
  infos: UniqueValueInfo[] = []
  #indexCache: { infos: UniqueValueInfo[]; length: number; index: Map<string, UniqueValueInfo> } | null = null

  constructor(
    symbolOrJson: MapSymbol | RendererJSON | null,
    attributeField?: AttributeField,
    attributeField2?: string,
    attributeField3?: string,
    fieldDelimiter = defaultDelimiter,
  ) {
    super()
    // Both forms are objects, so `instanceof` tells a symbol from JSON. Null counts as a missing
    // default symbol, and the other arguments still apply.
    if (!symbolOrJson || symbolOrJson instanceof MapSymbol) {
      this.defaultSymbol = symbolOrJson
      Object.assign(this, { attributeField, attributeField2, attributeField3, fieldDelimiter })
      return
    }
    const { field1, field2, field3, uniqueValueInfos = [] } = symbolOrJson
    this.attributeField = field1 as string
    // An empty field name becomes undefined here, while `??` below replaces only a missing
    // delimiter.
    this.attributeField2 = (field2 as string) || undefined
    this.attributeField3 = (field3 as string) || undefined
    this.fieldDelimiter = (symbolOrJson.fieldDelimiter as string) ?? defaultDelimiter
    this.defaultSymbol = fromJson(symbolOrJson.defaultSymbol as SymbolJSON)
    this.defaultLabel = (symbolOrJson.defaultLabel as string) ?? null
    this.infos = (uniqueValueInfos as (UniqueValueInfo & { symbol: SymbolJSON })[]).map((info) => ({
      ...info,
      symbol: fromJson(info.symbol),
    }))
    this.readCommon(symbolOrJson)
  }

  addValue(value: string | number | UniqueValueInfo, symbol: MapSymbol | null = null): void {
    const info = typeof value === 'object' ? value : { value, symbol }
    // Values are compared as text, so adding 2 replaces an entry for '2', and the new entry goes
    // to the end of the list.
    this.removeValue(info.value)
    this.infos.push(info)
    this.#indexCache = null
  }

  removeValue(value: string | number): void {
    this.infos = this.infos.filter((info) => String(info.value) !== String(value))
  }

  getUniqueValueInfo(graphic: WithAttributes): UniqueValueInfo | undefined {
    const { infos } = this
    // Assigning a new array or changing its length leads to a new index. Code that swaps an entry
    // within the array has to assign a new array for lookups to see it.
    if (this.#indexCache?.infos !== infos || this.#indexCache.length !== infos.length) {
      this.#indexCache = { infos, length: infos.length, index: byValue(infos) }
    }
    const fields = [this.attributeField, this.attributeField2, this.attributeField3]
    return this.#indexCache.index.get(getClassKey(fields, graphic, this.fieldDelimiter))
  }

  getSymbol(graphic: WithAttributes): MapSymbol | null {
    // A listed value whose own symbol is null gets the default symbol too.
    return this.getUniqueValueInfo(graphic)?.symbol ?? this.defaultSymbol
  }

  override get usedFields(): unknown[] {
    return [this.attributeField, this.attributeField2, this.attributeField3, ...super.usedFields]
  }

  /**
   * A function can't be written as JSON, so `field1` is null when the values come from one.
   */
  toJson(): RendererJSON {
    const { type, attributeField, attributeField2, attributeField3, fieldDelimiter, defaultLabel } = this
    return {
      type,
      field1: typeof attributeField === 'string' ? attributeField : null,
      field2: attributeField2 ?? null,
      field3: attributeField3 ?? null,
      fieldDelimiter,
      defaultLabel,
      defaultSymbol: symbolJson(this.defaultSymbol),
      uniqueValueInfos: this.infos.map((info) => ({ ...info, symbol: symbolJson(info.symbol) })),
      ...this.commonJson(),
    }
  }
}
