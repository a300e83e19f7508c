import { originOf } from '../Endpoints'
import { readIds } from '../layers/parameters'
import { readView, type View } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { Wanted } from './answers'
import readChoice, { inMercator } from './catalogue'
import type Frame from './Frame'
import type { ImageCall } from './ImageCall'
import readRule from './readRule'

/** Responds with an image of an area, with its raw values, or with the URL of the image. */
export default async function exportImage(call: ImageCall): Promise<unknown> {
  const { database, service, request, reply, parameters, name, imagery } = call
  const view = await readView(database, parameters, 4326)
  const frame = frameOf(view)
  const [xmin, ymin, xmax, ymax] = view.box
  if (parameters.f !== 'image') {
    const { token, ...again } = { ...parameters, f: 'image' } as Record<string, string>
    return {
      href: `${originOf(request)}${request.url.split('?')[0]}?${new URLSearchParams(again)}`,
      width: view.width,
      height: view.height,
      extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
      scale: 0,
    }
  }
  const centre = await inMercator(database, [(xmin + xmax) / 2, (ymin + ymax) / 2], view.reference)
  const wanted: Wanted = {
    ...(await readChoice(database, service.layers[0], parameters, centre)),
    rule: readRule(parameters.renderingRule),
    ...(parameters.bandIds?.trim() && { bandIds: readIds(parameters.bandIds, 'bandIds') }),
  }
  const format = (parameters.format || 'jpgpng').toLowerCase()
  if (!/^(lerc|bsq|bip)$/.test(format)) {
    const picture = await imagery.picture(name, frame, wanted, format)
    // JPEG files start with this byte.
    return reply.type(picture[0] === 0xff ? 'image/jpeg' : 'image/png').send(picture)
  }
  const tolerance = Number(parameters.compressionTolerance || 0.01)
  const noData = parameters.noData?.trim() ? Number(parameters.noData.split(',')[0]) : undefined
  if (!(tolerance >= 0) || Number.isNaN(noData))
    throw new ServiceFault(400, 'The parameters "compressionTolerance" and "noData" must be numbers.')
  const { pixelType } = parameters
  const bytes = await imagery.ask('pixels', name, frame, wanted, { format, pixelType, tolerance, noData })
  return reply
    .type('application/octet-stream')
    .send(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length))
}

export function frameOf({ box, reference, width, height }: View): Frame {
  if (!reference.geographic && !reference.webMercator)
    throw new ServiceFault(400, 'Images are available in Web Mercator or in longitude and latitude.')
  return { box, geographic: reference.geographic, width, height }
}
