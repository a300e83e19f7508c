import type CorvaneMap from '../map'
import type SpatialReference from '../SpatialReference'
import type PrintTemplate from './PrintTemplate'

/** What is printed, and how. */
export default class PrintParameters {
  readonly declaredClass = 'corvane.tasks.PrintParameters'
  map: CorvaneMap | null = null
  template: PrintTemplate | null = null
  /** Used instead of the map's own. */
  outSpatialReference: SpatialReference | null = null
  /** More parameters of the request, which override all others. */
  extraParameters: Record<string, unknown> | null = null
}
