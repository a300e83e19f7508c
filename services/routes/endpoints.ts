import { DatabaseError } from '../database/Database'
import { type Endpoints, operation, parametersOf } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import { layerAddress, networkAddress } from './addresses'
import { describeLayer, describeModes, describeService } from './describe'
import { networkLayerPage, networkPage } from './pages'
import Router from './Router'
import solve from './solve'

/** Network services, which find routes along streets. */
const endpoints: Endpoints = (server, { database }) => {
  const router = new Router()
  server.addHook('onListen', async () => void router.start())
  server.addHook('onClose', () => router.close())

  operation(server, networkAddress, describeService, networkPage)
  operation(server, layerAddress, describeLayer, networkLayerPage)
  operation(server, `${layerAddress}/retrieveTravelModes`, describeModes)
  operation(server, `${layerAddress}/solve`, async (request) => {
    try {
      return await solve(database, router, parametersOf(request))
    } catch (error) {
      if (!(error instanceof DatabaseError)) throw error
      throw new ServiceFault(400, 'These locations can’t be shown on the same map.', [error.message])
    }
  })
}
export default endpoints
