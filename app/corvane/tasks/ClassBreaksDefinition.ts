import { type NormalizationType, normalizations } from '../renderers/ClassBreaksRenderer'
import ClassificationDefinition from './ClassificationDefinition'

const methods = {
  'natural-breaks': 'corvaneClassifyNaturalBreaks',
  'equal-interval': 'corvaneClassifyEqualInterval',
  quantile: 'corvaneClassifyQuantile',
  'standard-deviation': 'corvaneClassifyStandardDeviation',
}
export type ClassificationMethod = keyof typeof methods

/** Defines a class for each range of a number. */
export default class ClassBreaksDefinition extends ClassificationDefinition {
  override readonly declaredClass = 'corvane.tasks.ClassBreaksDefinition'
  override readonly type = 'classBreaksDef'
  classificationField: string | null = null
  classificationMethod: ClassificationMethod = 'natural-breaks'
  breakCount = 5
  /** The width of a class in standard deviations. */
  standardDeviationInterval = 1
  normalizationType: NormalizationType | null = null
  normalizationField: string | null = null

  override toJson(): Record<string, unknown> {
    const { classificationField, classificationMethod, breakCount, normalizationType, normalizationField } =
      this
    return {
      ...super.toJson(),
      classificationField,
      breakCount,
      classificationMethod: methods[classificationMethod],
      ...(classificationMethod === 'standard-deviation' && {
        standardDeviationInterval: this.standardDeviationInterval,
      }),
      ...(normalizationType && { normalizationType: normalizations[normalizationType], normalizationField }),
    }
  }
}
