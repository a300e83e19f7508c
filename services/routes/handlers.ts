import { type CostQuery, connect, measureCosts, measureReach, type ReachQuery } from './analyses'
import Network from './Network'
import selectFacilities from './selectFacilities'
import solveRoute, { type RouteQuery } from './solveRoute'

const network = new Network()

/** The functions that `Router` calls in this thread. */
const handlers = {
  solve: (query: RouteQuery) => solveRoute(network, query),
  measureCosts: (query: CostQuery) => measureCosts(network, query),
  measureReach: (query: ReachQuery) => measureReach(network, query),
  selectFacilities,
  connect: (query: Parameters<typeof connect>[1]) => connect(network, query),
}
export default handlers
