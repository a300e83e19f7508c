import type { FastifyInstance } from 'fastify'
import { type Context, type Handler, registerReadOperation } from '../Endpoints'
import locators from '../geocode/locators'
import processing from '../processing/services'
import { networkService } from '../routes/urls'
import ServiceFault from '../ServiceFault'
import { currentVersion } from './describe'
import directoryPage from './directoryPage'

/** Folders without any services yet. */
const emptyFolders = ['Archive']

/** Lists all folders and services. */
export default function registerDirectory(server: FastifyInstance, { catalog }: Context) {
  for (const hosted of [false, true]) {
    const root = `${hosted ? '/demo' : ''}/server/rest/services`
    registerReadOperation(server, root, () => list(hosted, ''), directoryPage)
    const listFolder: Handler = (request) => {
      const { folder } = request.params as { folder: string }
      const exists = list(hosted, '').folders.some((name) => name.toLowerCase() === folder.toLowerCase())
      if (!exists) throw new ServiceFault(404, 'The folder doesn’t exist.')
      return list(hosted, folder)
    }
    registerReadOperation(server, `${root}/:folder`, listFolder, directoryPage)
  }

  function list(hosted: boolean, folder: string) {
    const services = catalog.services
      .filter((service) => !!service.hosted === hosted && !service.item)
      .flatMap(({ name, kinds }) => kinds.map((type) => ({ name, type: type as string })))
    if (!hosted) {
      services.push(
        { name: 'Utilities/Geometry', type: 'GeometryServer' },
        { name: networkService, type: 'NAServer' },
        ...processing.map(({ name }) => ({ name, type: 'GPServer' })),
        ...Object.keys(locators).map((name) => ({ name, type: 'GeocodeServer' })),
      )
    }
    const folderOf = (name: string) => name.slice(0, Math.max(0, name.indexOf('/')))
    const names = [...services.map(({ name }) => folderOf(name)), ...(hosted ? [] : emptyFolders)]
    const folders = [...new Set(names)].filter(Boolean).sort()
    return {
      currentVersion,
      folders: folder ? [] : folders,
      services: services.filter(({ name }) => folderOf(name).toLowerCase() === folder.toLowerCase()),
    }
  }
}
