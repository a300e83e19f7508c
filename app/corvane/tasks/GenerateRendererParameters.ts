import type Graphic from '../graphic'
import type ClassificationDefinition from './ClassificationDefinition'

/** Specifies the renderer to generate, and how its classes are labeled. */
export default class GenerateRendererParameters {
  readonly declaredClass = 'corvane.tasks.GenerateRendererParameters'
  classificationDefinition: ClassificationDefinition | null = null
  /** Only features that meet this condition are classified. */
  where: string | null = null
  /** The limits of classes are rounded to multiples of this. */
  precision: number | null = null
  /** Added before and after every label. */
  prefix: string | null = null
  unitLabel: string | null = null
  /** Formats the numbers in labels for the page's language. */
  formatLabel: boolean | null = null
  /** The features to classify, if they aren't on a service. */
  features: Graphic[] | null = null

  toJson(): Record<string, unknown> {
    return { classificationDef: JSON.stringify(this.classificationDefinition!.toJson()), where: this.where }
  }
}
