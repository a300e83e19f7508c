import type { FastifyReply } from 'fastify'
import type { ServiceEntry } from '../catalog/types'
import type { Context, Family } from '../Family'
import { describeLayer, describeService } from './describe'
import directory from './directory'
import extentsOf from './extentsOf'
import generateRenderer from './generateRenderer'
import { type Kind, type LayerCall, layerOperation, serviceOperation } from './layerOperation'
import query from './query'
import queryRelatedRecords from './queryRelatedRecords'

const both: Kind[] = ['MapServer', 'FeatureServer']

/** What map and feature services have in common: their descriptions and all that reads records. */
const layers: Family = (server, context) => {
  const { database } = context
  directory(server, context)
  serviceOperation(server, context, both, '', (call) => describeWhole(context, call))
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
  layerOperation(server, context, both, '', (call) => describeOne(context, call))
  layerOperation(server, context, both, '/query', async ({ service, layer, parameters, reply }) =>
    send(reply, await query(database, service, layer, parameters)),
  )
  layerOperation(server, context, both, '/queryRelatedRecords', async (call) =>
    send(call.reply, await queryRelatedRecords(database, call.service, call.layer, call.parameters)),
  )
  layerOperation(server, context, both, '/generateRenderer', ({ layer, parameters }) =>
    generateRenderer(database, layer, parameters),
  )
}
export default layers

async function describeWhole(context: Context, { service, kind }: { service: ServiceEntry; kind: Kind }) {
  const extents = extentsOf(context.database)
  const [reference, extent] = await Promise.all([extents.reference(service), extents.service(service)])
  return describeService(service, kind, reference, extent)
}

async function describeOne(
  context: Context,
  { service, layer, kind }: Pick<LayerCall, 'service' | 'layer' | 'kind'>,
) {
  const extents = extentsOf(context.database)
  const [extent, time] = await Promise.all([extents.layer(service, layer), extents.time(layer)])
  return describeLayer(service, layer, kind, extent, time)
}

/** Answers with many records are JSON text already. */
function send(reply: FastifyReply, answer: string | object): string | object {
  if (typeof answer === 'string') reply.type('application/json; charset=utf-8')
  return answer
}
