import type { Endpoints } from '../Endpoints'
import registerExport from './export'
import registerFind from './find'
import registerIdentify from './identify'
import registerLegend from './legend'
import MapServices from './MapServices'
import registerOverview from './overview'
import registerTile from './tile'

/** What map services draw, and what can be asked about their drawings. */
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
