import { type Endpoints, operation, parametersOf } from '../Endpoints'
import servicePage from '../layers/servicePage'
import Geometer from './Geometer'
import operations, { type OperationName } from './operations'

const address = '/server/rest/services/Utilities/Geometry/GeometryServer'

/** The geometry service: computes with geometries that the caller sends along. */
const endpoints: Endpoints = (server, { database }) => {
  const description = {
    currentVersion: 10.51,
    serviceDescription: 'Measures, projects and edits geometries.',
  }
  operation(server, address, () => description, servicePage)
  const geometer = new Geometer(database)
  server.addHook('onClose', () => geometer.close())
  for (const name of Object.keys(operations) as OperationName[]) {
    operation(server, `${address}/${name}`, async (request, reply) => {
      reply.type('application/json; charset=utf-8')
      return geometer.compute(name, parametersOf(request))
    })
  }
}
export default endpoints
