import { type CostQuestion, connect, measureReach, measureWays, type ReachQuestion } from './analyses'
import chooseFacilities from './chooseFacilities'
import Network from './Network'
import solveRoute, { type Question } from './solveRoute'

const network = new Network()

/** The functions that `Router` calls in this thread. */
const answers = {
  solve: (question: Question) => solveRoute(network, question),
  measureWays: (question: CostQuestion) => measureWays(network, question),
  measureReach: (question: ReachQuestion) => measureReach(network, question),
  chooseFacilities,
  connect: (question: Parameters<typeof connect>[1]) => connect(network, question),
}
export default answers
