import type CorvaneMap from '../map'
import type SpatialReference from '../SpatialReference'
import type PrintTemplate from './PrintTemplate'

/** What is printed, and how. */
export default class PrintParameters {
  readonly declaredClass = 'corvane.tasks.PrintParameters'
  map: CorvaneMap | null = null
  template: PrintTemplate | null = null
  /** In the place of the map's own. */
  outSpatialReference: SpatialReference | null = null
  /** Further parameters of the request; they win over all others. */
  extraParameters: Record<string, unknown> | null = null
}
