import ServiceFault from '../ServiceFault'
import type MapServices from './MapServices'
import { lastLevel } from './tileInfo'

/** Returns the tiles of tiled services. */
export default function registerTile(services: MapServices) {
  services.registerOperation('/tile/:level/:row/:column', async ({ service, request, reply }) => {
    if (!service.tileStyle) throw new ServiceFault(400, 'This service has no tiles.')
    const { level, row, column } = request.params as Record<string, string>
    const [z, y, x] = [level, row, column].map((text) => (/^\d{1,7}$/.test(text) ? Number(text) : Number.NaN))
    if (!(z <= lastLevel && x < 2 ** z && y < 2 ** z)) {
      return reply.code(404).type('text/plain').send('The tile doesn’t exist.')
    }
    // Browsers list the formats that they support. Other clients get the one in the service's description.
    const isWebP = !!request.headers.accept?.includes('image/webp')
    return reply
      .type(isWebP ? 'image/webp' : 'image/png')
      .header('vary', 'Accept, Origin')
      .header('cache-control', 'public, max-age=86400')
      .send(await services.tiles[isWebP ? 'getWebP' : 'get'](service.tileStyle, z, y, x))
  })
}
