import type { FastifyReply } from 'fastify'
import type { LayerEntry } from '../catalog/types'
import ResponseCache from '../database/ResponseCache'
import type { Context, Endpoints } from '../Endpoints'
import writeJson from '../requests/writeJson'
import ServiceFault from '../ServiceFault'
import { describeLayer, describeService, type TimeExtent } from './describe'
import extentsOf from './extentsOf'
import generateRenderer from './generateRenderer'
import {
  type Kind,
  type LayerCall,
  registerLayerOperation,
  registerServiceOperation,
  type ServiceCall,
} from './layerOperation'
import layerPage from './layerPage'
import NearbySearch from './NearbySearch'
import { isTrue, readJson } from './parameters'
import query from './query'
import queryRelatedRecords from './queryRelatedRecords'
import registerDirectory from './registerDirectory'
import servicePage from './servicePage'

const kinds: Kind[] = ['MapServer', 'FeatureServer']

/** What map and feature services have in common: their descriptions, and all operations that read records. */
const layers: Endpoints = (server, context) => {
  const { database } = context
  registerDirectory(server, context)
  server.addHook('onClose', () => NearbySearch.of(database).close())
  registerServiceOperation(
    server,
    context,
    kinds,
    '',
    (call) => getServiceDescription(context, call),
    servicePage,
  )
  registerServiceOperation(server, context, kinds, '/layers', async ({ service, kind }) => {
    const readable = service.layers.filter(({ broken }) => !broken)
    const descriptions = await Promise.all(
      readable.map((layer) => getLayerDescription(context, { service, kind, layer })),
    )
    const isTable = readable.map(({ type }) => type === 'Table')
    return {
      layers: descriptions.filter((_, index) => !isTable[index]),
      tables: descriptions.filter((_, index) => isTable[index]),
    }
  })
  const describe = async (call: LayerCall) =>
    isTrue(call.parameters.returnUpdates)
      ? { timeExtent: await extentsOf(database).getTimeExtent(call.layer) }
      : getLayerDescription(context, call)
  registerLayerOperation(server, context, kinds, '', describe, layerPage)
  const cache = new ResponseCache<string>(database, 32 * 1024 * 1024)
  registerLayerOperation(server, context, kinds, '/query', async ({ service, layer, parameters, reply }) => {
    const { token, ...otherParameters } = parameters
    const table = layer.table ?? ''
    const cacheKey = JSON.stringify([service.name, !!service.hosted, layer.id, table, otherParameters])
    const response = await cache.get(cacheKey, [table], async () => {
      const result = await query(database, service, layer, parameters)
      return typeof result === 'string' ? result : writeJson(result)
    })
    return send(reply, response)
  })
  registerLayerOperation(server, context, kinds, '/queryRelatedRecords', async (call) =>
    send(call.reply, await queryRelatedRecords(database, call.service, call.layer, call.parameters)),
  )
  registerLayerOperation(server, context, kinds, '/generateRenderer', ({ layer, parameters }) =>
    generateRenderer(database, layer, parameters),
  )
  registerServiceOperation(server, context, ['MapServer'], '/dynamicLayer/generateRenderer', (call) =>
    generateRenderer(database, findSourceLayer(context, call), call.parameters),
  )
}
export default layers

/** The layer that a dynamic layer gets its records from. */
function findSourceLayer({ catalog }: Context, { service, parameters }: ServiceCall): LayerEntry {
  if (!parameters.layer?.trim()) throw new ServiceFault(400, 'The parameter "layer" is missing.')
  const { source } = readJson<{ source?: { mapLayerId?: unknown } }>(parameters.layer, 'layer') ?? {}
  const layer = catalog.findLayer(service, Number(source?.mapLayerId))
  if (!layer)
    throw new ServiceFault(400, 'The parameter "layer" must have a layer of this service as its source.')
  if (layer.broken) throw new ServiceFault(500, `The data of the layer "${layer.name}" can't be opened.`)
  return layer
}

async function getServiceDescription(context: Context, { service, kind, parameters }: ServiceCall) {
  const extents = extentsOf(context.database)
  const times = (await Promise.all(service.layers.map((layer) => extents.getTimeExtent(layer)))).filter(
    isPresent,
  )
  const timeExtent: TimeExtent | undefined = times.length
    ? [Math.min(...times.map(([first]) => first)), Math.max(...times.map(([, last]) => last))]
    : undefined
  if (isTrue(parameters.returnUpdates)) return { timeExtent }
  const [reference, extent] = await Promise.all([
    extents.getReference(service),
    extents.getServiceExtent(service),
  ])
  return describeService(service, kind, reference, extent, timeExtent)
}

async function getLayerDescription(
  context: Context,
  { service, layer, kind }: Pick<LayerCall, 'service' | 'layer' | 'kind'>,
) {
  const extents = extentsOf(context.database)
  const [extent, time] = await Promise.all([
    extents.getLayerExtent(service, layer),
    extents.getTimeExtent(layer),
  ])
  return describeLayer(service, layer, kind, extent, time)
}

/** Responses with many records are already JSON text. */
function send(reply: FastifyReply, response: string | object): string | object {
  if (typeof response === 'string') reply.type('application/json; charset=utf-8')
  return response
}

function isPresent<T>(value: T | undefined): value is T {
  return value !== undefined
}
