import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Endpoints, Page } from '../Endpoints'
import { type ServiceCall, serviceOperation } from '../layers/layerOperation'
import servicePage from '../layers/servicePage'
import ServiceFault from '../ServiceFault'
import Cutter from './Cutter'
import sprite from './sprite'
import styles from './style'
import tileInfo, { finestLevel } from './tileInfo'

const { resolve } = createRequire(import.meta.url)
const day = 'public, max-age=86400'
const protobuf = 'application/octet-stream'

/** A basemap of vector tiles, with its styles, icons, and fonts. */
const endpoints: Endpoints = (server, context) => {
  const cutter = new Cutter()
  server.addHook('onClose', () => cutter.close())
  const operation = (path: string, handler: (call: ServiceCall) => unknown, page?: Page) =>
    serviceOperation(server, context, ['VectorTileServer'], path, handler, page)
  const file = ({ request }: ServiceCall) => (request.params as { file: string }).file
  const missing = () => new ServiceFault(404, 'The file doesn’t exist.')

  operation(
    '',
    ({ service }) => {
      // The client will request tiles next, so start the thread now.
      cutter.start()
      return describe(service)
    },
    servicePage,
  )
  operation('/resources/styles', () => styles['root.json'])
  operation('/resources/styles/:file', (call) => {
    if (!Object.hasOwn(styles, file(call))) throw missing()
    return styles[file(call)]
  })
  operation('/resources/sprites/:file', (call) => {
    const found = sprite(file(call))
    if (!found) throw missing()
    return Buffer.isBuffer(found) ? call.reply.type('image/png').send(found) : found
  })
  operation('/resources/faces/:file', async (call) => {
    if (!/^source-sans-3-[a-z]+(-ext)?-\d+-(normal|italic)\.woff2$/.test(file(call))) throw missing()
    const data = await readFile(resolve(`@fontsource/source-sans-3/files/${file(call)}`)).catch(() => null)
    if (!data) throw missing()
    return call.reply.type('font/woff2').header('cache-control', day).send(data)
  })
  operation('/resources/fonts/:stack/:file', async (call) => {
    const first = Number(/^(\d{1,5})-\d+\.pbf$/.exec(file(call))?.[1] ?? Number.NaN)
    if (!(first % 256 === 0 && first < 65536)) throw missing()
    const { stack } = call.request.params as { stack: string }
    const data = await cutter.ask('glyphs', stack.slice(0, 200), first)
    return call.reply.type(protobuf).header('cache-control', day).send(data)
  })
  operation('/tile/:level/:row/:file', async (call) => {
    const { level, row } = call.request.params as Record<string, string>
    const column = file(call).replace(/\.pbf$/, '')
    const [z, y, x] = [level, row, column].map((text) => (/^\d{1,7}$/.test(text) ? Number(text) : Number.NaN))
    if (!(z <= finestLevel && x < 2 ** z && y < 2 ** z))
      return call.reply.code(404).type('text/plain').send('The tile doesn’t exist.')
    return call.reply
      .type(protobuf)
      .header('cache-control', day)
      .send(await cutter.ask('tile', z, y, x))
  })
}
export default endpoints

function describe({ name, description, copyright }: ServiceCall['service']) {
  const edge = -tileInfo.origin.x
  const { spatialReference, lods } = tileInfo
  const extent = { xmin: -edge, ymin: -edge, xmax: edge, ymax: edge, spatialReference }
  return {
    currentVersion: 10.51,
    name,
    description,
    copyrightText: copyright,
    capabilities: 'TilesOnly',
    type: 'indexedVector',
    defaultStyles: 'resources/styles',
    tiles: ['tile/{z}/{y}/{x}.pbf'],
    exportTilesAllowed: false,
    initialExtent: extent,
    fullExtent: extent,
    spatialReference,
    tileInfo,
    minScale: lods[0].scale,
    maxScale: lods[lods.length - 1].scale,
    minLOD: 0,
    maxLOD: finestLevel,
  }
}
