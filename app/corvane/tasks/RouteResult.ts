import type Graphic from '../graphic'
import type DirectionsFeatureSet from './DirectionsFeatureSet'

/** One route in a response, with the parts that were requested. */
export default class RouteResult {
  readonly declaredClass = 'corvane.tasks.RouteResult'
  /** Null for stops that belong to no route. */
  routeName: string | null = null
  route: Graphic | null = null
  /** In the order in which the route visits them. */
  stops: Graphic[] | null = null
  directions: DirectionsFeatureSet | null = null
}
