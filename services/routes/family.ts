import { DatabaseError } from '../database/Database'
import { type Family, operation, parametersOf } from '../Family'
import servicePage from '../layers/servicePage'
import ServiceFault from '../ServiceFault'
import { layerAddress, networkAddress, utilitiesAddress } from './addresses'
import { describeLayer, describeService } from './describe'
import { networkLayerPage, networkPage } from './pages'
import Router from './Router'
import solve from './solve'
import { modeList } from './travelModes'
import utilities from './utilities'

/** Network services: ways through the streets. */
const family: Family = (server, { database }) => {
  const router = new Router()
  server.addHook('onListen', async () => void router.start())
  server.addHook('onClose', () => router.close())

  operation(server, networkAddress, describeService, networkPage)
  operation(server, layerAddress, describeLayer, networkLayerPage)
  operation(server, `${layerAddress}/retrieveTravelModes`, () => modeList)
  operation(server, `${layerAddress}/solve`, async (request) => {
    try {
      return await solve(database, router, parametersOf(request))
    } catch (error) {
      if (!(error instanceof DatabaseError)) throw error
      throw new ServiceFault(400, 'These places can’t be brought onto one map.', [error.message])
    }
  })

  operation(server, utilitiesAddress, utilities.describe, servicePage)
  operation(server, `${utilitiesAddress}/GetTravelModes`, utilities.describeTask)
  operation(server, `${utilitiesAddress}/GetTravelModes/execute`, (request) =>
    utilities.getTravelModes(parametersOf(request)),
  )
}
export default family
