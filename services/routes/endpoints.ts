import { DatabaseError } from '../database/Database'
import { type Endpoints, parametersOf, registerReadOperation } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import { describeLayer, describeModes, describeService } from './describe'
import { networkLayerPage, networkPage } from './pages'
import Router from './Router'
import solve from './solve'
import { layerUrl, networkUrl } from './urls'

/** Network services, which find routes along streets. */
const endpoints: Endpoints = (server, { database }) => {
  const router = new Router()
  server.addHook('onListen', async () => void router.start())
  server.addHook('onClose', () => router.close())

  registerReadOperation(server, networkUrl, describeService, networkPage)
  registerReadOperation(server, layerUrl, describeLayer, networkLayerPage)
  registerReadOperation(server, `${layerUrl}/retrieveTravelModes`, describeModes)
  registerReadOperation(server, `${layerUrl}/solve`, async (request) => {
    try {
      return await solve(database, router, parametersOf(request))
    } catch (error) {
      if (!(error instanceof DatabaseError)) throw error
      throw new ServiceFault(400, 'These locations can’t be shown on the same map.', [error.message])
    }
  })
}
export default endpoints
