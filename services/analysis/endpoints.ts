import type { Endpoints } from '../Endpoints'
import { removeLeftovers } from './results'
import routerOf from './routerOf'

/** Cleans up saved results. The tools themselves are geoprocessing tasks. */
const endpoints: Endpoints = (server, context) => {
  server.addHook('onClose', () => routerOf(context.database).close())
  return removeLeftovers(context)
}
export default endpoints
