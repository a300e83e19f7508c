import type { FastifyReply } from 'fastify'
import type Database from '../database/Database'
import { toGeoJson } from '../geometry/json'
import identifyAt from '../maps/identifyAt'
import WmsFault from './WmsFault'
import type WmsRequest from './WmsRequest'
import { escapeXml } from './xml'

/** A pixel can cover a whole continent. */
const maxFeatures = 1000

/** The features at a pixel of an image. */
export default async function sendFeatureInfo(
  wmsRequest: WmsRequest,
  database: Database,
  reply: FastifyReply,
) {
  const view = await wmsRequest.readView(database)
  const [column, row] = (wmsRequest.version === '1.3.0' ? ['I', 'J'] : ['X', 'Y']).map((name) =>
    Number(wmsRequest.getRequired(name)),
  )
  if (!(column >= 0 && column < view.width && row >= 0 && row < view.height)) {
    throw new WmsFault('This pixel is outside the image.', 'InvalidPoint')
  }
  const [xmin, ymin, xmax, ymax] = view.box
  const point = {
    x: xmin + ((column + 0.5) * (xmax - xmin)) / view.width,
    y: ymax - ((row + 0.5) * (ymax - ymin)) / view.height,
  }
  const results = await identifyAt(database, wmsRequest.findLayers('QUERY_LAYERS', view.scale), {
    geometry: point,
    srid: view.reference.srid,
    distance: (3 * (xmax - xmin)) / view.width,
    outSrid: 4326,
    maxResults: Math.min(maxFeatures, Math.max(1, Number(wmsRequest.get('FEATURE_COUNT')) || 1)),
  })
  const format = (wmsRequest.get('INFO_FORMAT') ?? 'text/plain').toLowerCase()
  if (format.includes('json')) {
    const features = results.map(({ layer, attributes, geometry }) => ({
      type: 'Feature',
      id: `${layer.id}.${attributes.OBJECTID}`,
      properties: attributes,
      geometry: geometry && toGeoJson(geometry),
    }))
    return reply.type('application/json').send({ type: 'FeatureCollection', features })
  }
  const rows = results.map(({ layer, attributes }) => ({
    name: layer.name,
    entries: Object.entries(attributes),
  }))
  if (format === 'text/html') {
    const tables = rows.map(({ name, entries }) => {
      const cells = entries.map(
        ([key, value]) => `<tr><th>${escapeXml(key)}</th><td>${escapeXml(String(value ?? ''))}</td></tr>`,
      )
      return `<table><caption>${escapeXml(name)}</caption>${cells.join('')}</table>`
    })
    return reply
      .type('text/html; charset=utf-8')
      .send(`<!doctype html><meta charset="utf-8"><title>Features</title>${tables.join('')}`)
  }
  const texts = rows.map(({ name, entries }) =>
    [name, ...entries.map(([key, value]) => `  ${key}: ${value ?? ''}`)].join('\n'),
  )
  return reply.type('text/plain; charset=utf-8').send(texts.join('\n\n'))
}
