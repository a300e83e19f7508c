import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Endpoints, Page } from '../Endpoints'
import { registerServiceOperation, type ServiceCall } from '../layers/layerOperation'
import servicePage from '../layers/servicePage'
import ServiceFault from '../ServiceFault'
import sprite from './sprite'
import styles from './style'
import TileCutter from './TileCutter'
import tileInfo, { finestLevel } from './tileInfo'

const { resolve } = createRequire(import.meta.url)
const cacheOneDay = 'public, max-age=86400'
const protobuf = 'application/octet-stream'

/** A basemap of vector tiles, with its styles, icons, and fonts. */
const endpoints: Endpoints = (server, context) => {
  const tileCutter = new TileCutter()
  server.addHook('onClose', () => tileCutter.close())
  const registerOperation = (path: string, handler: (call: ServiceCall) => unknown, page?: Page) =>
    registerServiceOperation(server, context, ['VectorTileServer'], path, handler, page)
  const getFileName = ({ request }: ServiceCall) => (request.params as { file: string }).file
  const notFound = () => new ServiceFault(404, 'The file doesn’t exist.')

  registerOperation(
    '',
    ({ service }) => {
      // The client will request tiles next, so start the thread now.
      tileCutter.start()
      return describe(service)
    },
    servicePage,
  )
  registerOperation('/resources/styles', () => styles['root.json'])
  registerOperation('/resources/styles/:file', (call) => {
    if (!Object.hasOwn(styles, getFileName(call))) throw notFound()
    return styles[getFileName(call)]
  })
  registerOperation('/resources/sprites/:file', (call) => {
    const result = sprite(getFileName(call))
    if (!result) throw notFound()
    return Buffer.isBuffer(result) ? call.reply.type('image/png').send(result) : result
  })
  registerOperation('/resources/faces/:file', async (call) => {
    if (!/^source-sans-3-[a-z]+(-ext)?-\d+-(normal|italic)\.woff2$/.test(getFileName(call))) throw notFound()
    const data = await readFile(resolve(`@fontsource/source-sans-3/files/${getFileName(call)}`)).catch(
      () => null,
    )
    if (!data) throw notFound()
    return call.reply.type('font/woff2').header('cache-control', cacheOneDay).send(data)
  })
  registerOperation('/resources/fonts/:stack/:file', async (call) => {
    const first = Number(/^(\d{1,5})-\d+\.pbf$/.exec(getFileName(call))?.[1] ?? Number.NaN)
    if (!(first % 256 === 0 && first < 65536)) throw notFound()
    const { stack } = call.request.params as { stack: string }
    const data = await tileCutter.run('glyphs', stack.slice(0, 200), first)
    return call.reply.type(protobuf).header('cache-control', cacheOneDay).send(data)
  })
  registerOperation('/tile/:level/:row/:file', async (call) => {
    const { level, row } = call.request.params as Record<string, string>
    const column = getFileName(call).replace(/\.pbf$/, '')
    const [z, y, x] = [level, row, column].map((text) => (/^\d{1,7}$/.test(text) ? Number(text) : Number.NaN))
    if (!(z <= finestLevel && x < 2 ** z && y < 2 ** z))
      return call.reply.code(404).type('text/plain').send('The tile doesn’t exist.')
    return call.reply
      .type(protobuf)
      .header('cache-control', cacheOneDay)
      .send(await tileCutter.run('tile', z, y, x))
  })
}
export default endpoints

function describe({ name, description, copyright }: ServiceCall['service']) {
  const halfWidth = -tileInfo.origin.x
  const { spatialReference, lods } = tileInfo
  const extent = { xmin: -halfWidth, ymin: -halfWidth, xmax: halfWidth, ymax: halfWidth, spatialReference }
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
