import type Graphic from '../graphic'
import type DirectionsFeatureSet from './DirectionsFeatureSet'

/** One route of an answer, with what was asked for of it. */
export default class RouteResult {
  readonly declaredClass = 'corvane.tasks.RouteResult'
  /** None for stops that belong to no route. */
  routeName: string | null = null
  route: Graphic | null = null
  /** In the order of their visit. */
  stops: Graphic[] | null = null
  directions: DirectionsFeatureSet | null = null
}
