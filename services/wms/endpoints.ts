import type { FastifyReply } from 'fastify'
import { type Endpoints, originOf, parametersOf, registerReadOperation } from '../Endpoints'
import { requireAccess } from '../layers/layerOperation'
import { readTime } from '../layers/parameters'
import encode from '../maps/encode'
import { mapImagesOf } from '../maps/MapImages'
import ServiceFault from '../ServiceFault'
import drawLegendGraphic from './drawLegendGraphic'
import getFeature from './getFeature'
import sendFeatureInfo from './sendFeatureInfo'
import WmsFault from './WmsFault'
import WmsRequest from './WmsRequest'
import writeCapabilities from './writeCapabilities'

const paths = [':name', ':folder/:name'].flatMap((name) =>
  ['WMSServer', 'WFSServer'].map((kind) => `${name}/MapServer/${kind}`),
)

/** Offers every map service as a WMS with the same drawings, and its features as a WFS. */
const endpoints: Endpoints = (server, context) => {
  const images = mapImagesOf(context.database)

  for (const [root, hosted] of [
    ['/server', false],
    ['/demo/server', true],
    // Stands in for a server on the internet.
    ['/orlune', false],
  ] as const) {
    for (const path of paths) {
      registerReadOperation(server, `${root}/services/${path}`, async (request, reply) => {
        const parameters = parametersOf(request)
        const { folder, name } = request.params as { folder?: string; name: string }
        const service = context.catalog.findService(folder ? `${folder}/${name}` : name, hosted)
        if (!service?.kinds.includes('MapServer'))
          throw new ServiceFault(404, 'The map service doesn’t exist.')
        requireAccess(context, request, service)
        const wmsRequest = new WmsRequest(parameters, service, originOf(request) + request.url.split('?')[0])
        try {
          return await (path.endsWith('WFSServer')
            ? getFeature(wmsRequest, context.database, reply)
            : respond(wmsRequest, reply))
        } catch (error) {
          if (!(error instanceof WmsFault || error instanceof ServiceFault)) throw error
          const fault =
            error instanceof WmsFault ? error : new WmsFault(error.message, 'InvalidParameterValue')
          return reply
            .type(wmsRequest.version === '1.1.1' ? 'application/vnd.ogc.se_xml' : 'text/xml')
            .send(fault.toXml(wmsRequest.version))
        }
      })
    }
  }

  async function respond(wmsRequest: WmsRequest, reply: FastifyReply) {
    const name = wmsRequest.getRequired('REQUEST').toLowerCase()
    if (name === 'getcapabilities' || name === 'capabilities') {
      return reply.type('text/xml; charset=utf-8').send(await writeCapabilities(wmsRequest, context.database))
    }
    if (name === 'getlegendgraphic') {
      const legend = await drawLegendGraphic(wmsRequest.findLayer(wmsRequest.getRequired('LAYER')))
      return reply.type('image/png').send(await encode(legend))
    }
    if (name === 'getfeatureinfo') return sendFeatureInfo(wmsRequest, context.database, reply)
    if (name !== 'getmap' && name !== 'map')
      throw new WmsFault(`There is no request "${name}".`, 'OperationNotSupported')

    const format = (wmsRequest.get('FORMAT') ?? 'image/png').toLowerCase()
    const type = format.startsWith('image/png')
      ? 'image/png'
      : /^image\/jpe?g$/.test(format)
        ? 'image/jpeg'
        : undefined
    if (!type) throw new WmsFault(`Images aren't available as ${format}.`, 'InvalidFormat')
    const view = await wmsRequest.readView(context.database)
    const transparent = wmsRequest.get('TRANSPARENT')?.toLowerCase() === 'true' && type === 'image/png'
    const color = /^0x([0-9a-f]{6})$/i.exec(wmsRequest.get('BGCOLOR') ?? '')?.[1] ?? 'ffffff'
    const image = {
      view,
      layers: wmsRequest.findLayers('LAYERS', view.scale),
      time: readTimes(wmsRequest.get('TIME')),
    }
    return reply.type(type).send(await images.draw(image, type, transparent ? undefined : `#${color}`))
  }
}
export default endpoints

/** One or two ISO dates, separated by a slash. */
function readTimes(text: string | undefined) {
  const times = text
    ?.split('/')
    .slice(0, 2)
    .map((moment) => Date.parse(moment))
  return times && readTime(times.join(','))
}
