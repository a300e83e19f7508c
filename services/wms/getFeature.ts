import type { FastifyReply } from 'fastify'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import inSlices, { writeCost } from '../layers/inSlices'
import Queue from '../turns/Queue'
import WmsFault from './WmsFault'
import type WmsRequest from './WmsRequest'

/** Prepares one response at a time. Otherwise, several long ones could be ready, and be sent, at the same moment. */
const queue = new Queue(1)

/** A layer's features as GeoJSON. Longitude comes first in every version. */
export default async function getFeature(request: WmsRequest, database: Database, reply: FastifyReply) {
  if (request.getRequired('REQUEST').toLowerCase() !== 'getfeature')
    throw new WmsFault(`There is no request "${request.get('REQUEST')}".`, 'OperationNotSupported')
  const format = request.get('OUTPUTFORMAT') ?? 'application/json'
  if (!/json$/i.test(format))
    throw new WmsFault(`Features aren't available as ${format}.`, 'InvalidParameterValue')
  const system = request.get('SRSNAME') ?? 'EPSG:4326'
  if (!/(EPSG:{1,2}4326|CRS84)$/i.test(system))
    throw new WmsFault(
      `Features aren't available in the spatial reference ${system}.`,
      'InvalidParameterValue',
    )
  const type = request.get('TYPENAMES') ?? request.getRequired('TYPENAME')
  const { name, layers } = request.service
  const layer = layers.find(
    (entry) => entry.geometryType && type === `${name.split('/').at(-1)}:${entry.name}`,
  )
  if (!layer) throw new WmsFault(`There are no features "${type}".`, 'InvalidParameterValue')
  const fields = layer.fields!.map((field) => quote(field.name)).join(', ')
  const read = async (first: number, last: number) => {
    const rows = await database.query<{ features: string | null }>(
      `SELECT string_agg(ST_AsGeoJSON(found.*, 'shape', 5), ',' ORDER BY "OBJECTID") AS features
      FROM (SELECT ${fields}, ST_Transform(shape, 4326) AS shape FROM ${quote(layer.table!)}
        WHERE "OBJECTID" BETWEEN $1::int AND $2::int) AS found`,
      [first, last],
    )
    return rows.flatMap(({ features }) => features ?? [])
  }
  const features = await queue.run(() => inSlices(database, layer.table!, writeCost, read))
  return reply.type('application/json').send(`{"type":"FeatureCollection","features":[${features}]}`)
}
