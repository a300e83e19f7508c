import Domain, { type DomainJSON } from './Domain'
import type { ValueFormat } from './fieldText'

export interface FieldJSON {
  name: string
  type: string
  alias?: string
  length?: number
  nullable?: boolean
  editable?: boolean
  domain?: DomainJSON | null
  defaultValue?: string | number | null
  format?: ValueFormat | null
}

/** A column of a layer or a table. */
export default class Field {
  readonly declaredClass = 'corvane.layers.Field'
  name: string
  /** Such as "corvaneFieldTypeString". */
  type: string
  alias: string
  /** The maximum number of characters in a text. */
  length?: number
  nullable: boolean
  editable: boolean
  domain: Domain | null
  /** What the service stores in a new record that has no value for this field. */
  defaultValue?: string | number
  /** The format of its values, unless a pop-up specifies one. */
  format?: ValueFormat

  constructor(json: FieldJSON) {
    this.name = json.name
    this.type = json.type
    this.alias = json.alias || json.name
    if (json.length != null) this.length = json.length
    this.nullable = json.nullable ?? true
    this.editable = json.editable ?? !/(OID|GlobalID|Geometry)$/.test(json.type)
    this.domain = json.domain ? new Domain(json.domain) : null
    if (json.defaultValue != null) this.defaultValue = json.defaultValue
    if (json.format) this.format = json.format
  }

  toJson(): FieldJSON {
    const { name, type, alias, length, nullable, editable, domain, defaultValue, format } = this
    return {
      name,
      type,
      alias,
      nullable,
      editable,
      domain: domain?.toJson() ?? null,
      ...(length != null && { length }),
      ...(defaultValue !== undefined && { defaultValue }),
      ...(format && { format }),
    }
  }
}
