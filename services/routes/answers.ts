import Network from './Network'
import solveRoute, { type Question } from './solveRoute'

const network = new Network()

/** What the thread of the network can be asked. */
const answers = { solve: (question: Question) => solveRoute(network, question) }
export default answers
