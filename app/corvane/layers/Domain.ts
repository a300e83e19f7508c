import { nameOf } from 'rules/fields/getCodedValueName'

export interface CodedValue {
  code: string | number
  name: string
}

export interface DomainJSON {
  /** In a feature type, "inherited" means the field's own domain. */
  type: 'codedValue' | 'range' | 'inherited'
  name?: string
  codedValues?: CodedValue[]
  range?: [number, number]
}

/** The values that a field can have: a list of codes, or a range. */
export default class Domain {
  readonly declaredClass = 'corvane.layers.Domain'
  type: DomainJSON['type']
  name: string
  codedValues?: CodedValue[]
  minValue?: number
  maxValue?: number

  constructor({ type, name = '', codedValues, range }: DomainJSON) {
    this.type = type
    this.name = name
    if (codedValues) this.codedValues = codedValues
    if (range) [this.minValue, this.maxValue] = range
  }

  get range(): [number, number] | undefined {
    const { minValue, maxValue } = this
    return minValue != null && maxValue != null ? [minValue, maxValue] : undefined
  }

  /** What a code stands for. */
  getName(code: unknown): string | undefined {
    return nameOf(code, this)
  }

  toJson(): DomainJSON {
    const { type, name, codedValues, range } = this
    return { type, name, ...(codedValues && { codedValues }), ...(range && { range }) }
  }
}
