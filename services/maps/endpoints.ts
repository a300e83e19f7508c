import type { Endpoints } from '../Endpoints'
import registerExport from './export'
import registerFind from './find'
import registerIdentify from './identify'
import registerLegend from './legend'
import MapServices from './MapServices'
import registerOverview from './overview'
import registerTile from './tile'

/** Map services: the operations that draw maps, and those that query what is on them. */
const endpoints: Endpoints = (server, context) => {
  const services = new MapServices(server, context)
  for (const register of [
    registerExport,
    registerTile,
    registerLegend,
    registerIdentify,
    registerFind,
    registerOverview,
  ]) {
    register(services)
  }
}
export default endpoints
