import ClassificationDefinition from './ClassificationDefinition'

/** Defines a class for each value of a field, or for each combination of values of up to three fields. */
export default class UniqueValueDefinition extends ClassificationDefinition {
  override readonly declaredClass = 'corvane.tasks.UniqueValueDefinition'
  override readonly type = 'uniqueValueDef'
  attributeField: string | null = null
  attributeField2: string | null = null
  attributeField3: string | null = null
  fieldDelimiter: string | null = null

  get uniqueValueFields(): string[] {
    return [this.attributeField, this.attributeField2, this.attributeField3].filter(
      (name) => !!name,
    ) as string[]
  }

  override toJson(): Record<string, unknown> {
    const { uniqueValueFields, fieldDelimiter } = this
    return { ...super.toJson(), uniqueValueFields, ...(fieldDelimiter && { fieldDelimiter }) }
  }
}
