import { type Endpoints, parametersOf, registerReadOperation } from '../Endpoints'
import servicePage from '../layers/servicePage'
import GeometryThread from './GeometryThread'
import operations, { type OperationName } from './operations'

const url = '/server/rest/services/Utilities/Geometry/GeometryServer'

/** The geometry service: computes with geometries that the caller sends along. */
const endpoints: Endpoints = (server, { database }) => {
  const description = {
    currentVersion: 10.51,
    serviceDescription: 'Measures, projects and edits geometries.',
  }
  registerReadOperation(server, url, () => description, servicePage)
  const geometryThread = new GeometryThread(database)
  server.addHook('onClose', () => geometryThread.close())
  for (const name of Object.keys(operations) as OperationName[]) {
    registerReadOperation(server, `${url}/${name}`, async (request, reply) => {
      reply.type('application/json; charset=utf-8')
      return geometryThread.compute(name, parametersOf(request))
    })
  }
}
export default endpoints
