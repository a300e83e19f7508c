import type Graphic from '../graphic'
import type ClassificationDefinition from './ClassificationDefinition'

/** Which renderer is wanted, and how its classes are told. */
export default class GenerateRendererParameters {
  readonly declaredClass = 'corvane.tasks.GenerateRendererParameters'
  classificationDefinition: ClassificationDefinition | null = null
  /** Only these features count. */
  where: string | null = null
  /** The limits of classes are multiples of it. */
  precision: number | null = null
  /** Before and after every label. */
  prefix: string | null = null
  unitLabel: string | null = null
  /** Writes the values in the labels as numbers of the page's language. */
  formatLabel: boolean | null = null
  /** The features themselves, where no service has them. */
  features: Graphic[] | null = null

  toJson(): Record<string, unknown> {
    return { classificationDef: JSON.stringify(this.classificationDefinition!.toJson()), where: this.where }
  }
}
