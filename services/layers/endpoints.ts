import type { FastifyReply } from 'fastify'
import type { LayerEntry } from '../catalog/types'
import AnswerCache from '../database/AnswerCache'
import type { Context, Endpoints } from '../Endpoints'
import writeAnswer from '../requests/writeAnswer'
import ServiceFault from '../ServiceFault'
import { describeLayer, describeService, type TimeExtent } from './describe'
import directory from './directory'
import extentsOf from './extentsOf'
import generateRenderer from './generateRenderer'
import {
  type Kind,
  type LayerCall,
  layerOperation,
  type ServiceCall,
  serviceOperation,
} from './layerOperation'
import layerPage from './layerPage'
import { isTrue, readJson } from './parameters'
import query from './query'
import queryRelatedRecords from './queryRelatedRecords'
import Surroundings from './Surroundings'
import servicePage from './servicePage'

const both: Kind[] = ['MapServer', 'FeatureServer']

/** What map and feature services have in common: their descriptions, and all operations that read records. */
const layers: Endpoints = (server, context) => {
  const { database } = context
  directory(server, context)
  server.addHook('onClose', () => Surroundings.of(database).close())
  serviceOperation(server, context, both, '', (call) => describeWhole(context, call), servicePage)
  serviceOperation(server, context, both, '/layers', async ({ service, kind }) => {
    const readable = service.layers.filter(({ broken }) => !broken)
    const described = await Promise.all(
      readable.map((layer) => describeOne(context, { service, kind, layer })),
    )
    const isTable = readable.map(({ type }) => type === 'Table')
    return {
      layers: described.filter((_, index) => !isTable[index]),
      tables: described.filter((_, index) => isTable[index]),
    }
  })
  const describe = async (call: LayerCall) =>
    isTrue(call.parameters.returnUpdates)
      ? { timeExtent: await extentsOf(database).time(call.layer) }
      : describeOne(context, call)
  layerOperation(server, context, both, '', describe, layerPage)
  const answers = new AnswerCache<string>(database, 32 * 1024 * 1024)
  layerOperation(server, context, both, '/query', async ({ service, layer, parameters, reply }) => {
    const { token, ...asked } = parameters
    const table = layer.table ?? ''
    const question = JSON.stringify([service.name, !!service.hosted, layer.id, table, asked])
    const answer = await answers.get(question, [table], async () => {
      const found = await query(database, service, layer, parameters)
      return typeof found === 'string' ? found : writeAnswer(found)
    })
    return send(reply, answer)
  })
  layerOperation(server, context, both, '/queryRelatedRecords', async (call) =>
    send(call.reply, await queryRelatedRecords(database, call.service, call.layer, call.parameters)),
  )
  layerOperation(server, context, both, '/generateRenderer', ({ layer, parameters }) =>
    generateRenderer(database, layer, parameters),
  )
  serviceOperation(server, context, ['MapServer'], '/dynamicLayer/generateRenderer', (call) =>
    generateRenderer(database, sourceLayer(context, call), call.parameters),
  )
}
export default layers

/** The layer that a dynamic layer gets its records from. */
function sourceLayer({ catalog }: Context, { service, parameters }: ServiceCall): LayerEntry {
  if (!parameters.layer?.trim()) throw new ServiceFault(400, 'The parameter "layer" is missing.')
  const { source } = readJson<{ source?: { mapLayerId?: unknown } }>(parameters.layer, 'layer') ?? {}
  const layer = catalog.layer(service, Number(source?.mapLayerId))
  if (!layer)
    throw new ServiceFault(400, 'The parameter "layer" must have a layer of this service as its source.')
  if (layer.broken) throw new ServiceFault(500, `The data of the layer "${layer.name}" can't be opened.`)
  return layer
}

async function describeWhole(context: Context, { service, kind, parameters }: ServiceCall) {
  const extents = extentsOf(context.database)
  const times = (await Promise.all(service.layers.map((layer) => extents.time(layer)))).filter(isPresent)
  const timeExtent: TimeExtent | undefined = times.length
    ? [Math.min(...times.map(([first]) => first)), Math.max(...times.map(([, last]) => last))]
    : undefined
  if (isTrue(parameters.returnUpdates)) return { timeExtent }
  const [reference, extent] = await Promise.all([extents.reference(service), extents.service(service)])
  return describeService(service, kind, reference, extent, timeExtent)
}

async function describeOne(
  context: Context,
  { service, layer, kind }: Pick<LayerCall, 'service' | 'layer' | 'kind'>,
) {
  const extents = extentsOf(context.database)
  const [extent, time] = await Promise.all([extents.layer(service, layer), extents.time(layer)])
  return describeLayer(service, layer, kind, extent, time)
}

/** Responses with many records are already JSON text. */
function send(reply: FastifyReply, answer: string | object): string | object {
  if (typeof answer === 'string') reply.type('application/json; charset=utf-8')
  return answer
}

function isPresent<T>(value: T | undefined): value is T {
  return value !== undefined
}
