import Thread from '../thread/Thread'
import type { CostQuery, ReachableAreas, ReachQuery } from './analyses'
import type { Point } from './Network'
import type { FacilityQuery } from './selectFacilities'
import type { RouteQuery, RouteResult } from './solveRoute'
import type { TravelOptions } from './Travel'

/** Runs the street network in a separate thread. */
export default class Router extends Thread {
  constructor() {
    super('router', new URL('./handlers.ts', import.meta.url))
  }

  solve(query: RouteQuery): Promise<RouteResult> {
    return this.call(['solve'], [query])
  }

  measureCosts(query: CostQuery): Promise<Float64Array[]> {
    return this.call(['measureCosts'], [query])
  }

  measureReach(query: ReachQuery): Promise<ReachableAreas> {
    return this.call(['measureReach'], [query])
  }

  selectFacilities(query: FacilityQuery): Promise<number[]> {
    return this.call(['selectFacilities'], [query])
  }

  connect(query: { pairs: [Point, Point][]; travelOptions: TravelOptions }): Promise<RouteResult[]> {
    return this.call(['connect'], [query])
  }
}
