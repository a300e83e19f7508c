import type { FastifyInstance } from 'fastify'
import type { Context } from '../Endpoints'
import { registerServiceOperation, type ServiceCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import Tiles from './basemap/Tiles'
import type MapImages from './MapImages'
import { mapImagesOf } from './MapImages'
import Outputs from './Outputs'

/** What the operations of map services share. */
export default class MapServices {
  readonly outputs: Outputs
  readonly images: MapImages
  readonly tiles: Tiles

  constructor(
    readonly server: FastifyInstance,
    readonly context: Context,
  ) {
    const { database, stores } = context
    this.images = mapImagesOf(database)
    this.tiles = new Tiles(stores.archive('tiles'))
    for (const threads of [this.images, this.tiles]) {
      server.addHook('onListen', async () => threads.start())
      server.addHook('onClose', () => threads.close())
    }
    this.outputs = new Outputs(
      '/server/output',
      stores.temporaryStore('output', { size: 128 * 1024 * 1024, age: 3_600_000 }),
    )
    this.outputs.register(server)
  }

  /** Registers an operation at a path below every map service. */
  registerOperation(path: string, handler: (call: ServiceCall) => unknown) {
    registerServiceOperation(this.server, this.context, ['MapServer'], path, async (call) => {
      try {
        return await handler(call)
      } catch (error) {
        // Symbols in a request can contain anything, so these errors are the caller's mistake.
        const isDrawingError = [TypeError, RangeError].some((kind) => error instanceof kind)
        if (!call.parameters.dynamicLayers || !isDrawingError) throw error
        throw new ServiceFault(
          400,
          'The parameter "dynamicLayers" contains something that can\'t be drawn.',
          [(error as Error).message],
        )
      }
    })
  }
}
