import type { Family } from '../Family'
import { restoreResults } from './results'
import routerOf from './routerOf'

/** What analyses have found and somebody has kept; the tools themselves are geoprocessing tasks. */
const family: Family = (server, context) => {
  server.addHook('onClose', () => routerOf(context.database).close())
  return restoreResults(context)
}
export default family
