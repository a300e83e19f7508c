import { originOf } from '../Endpoints'
import { readIds } from '../layers/parameters'
import { readView, type View } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type Frame from './Frame'
import type { RasterRequest } from './handlers'
import type { ImageCall } from './ImageCall'
import readImageSelection, { convertToMercator } from './readImageSelection'
import readRule from './readRule'

/** Responds with an image of an area, with its raw values, or with the URL of the image. */
export default async function exportImage(call: ImageCall): Promise<unknown> {
  const { database, service, request, reply, parameters, name, imagery } = call
  const view = await readView(database, parameters, 4326)
  const frame = frameOf(view)
  const [xmin, ymin, xmax, ymax] = view.box
  if (parameters.f !== 'image') {
    const { token, ...imageParameters } = { ...parameters, f: 'image' } as Record<string, string>
    return {
      href: `${originOf(request)}${request.url.split('?')[0]}?${new URLSearchParams(imageParameters)}`,
      width: view.width,
      height: view.height,
      extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
      scale: 0,
    }
  }
  const center = await convertToMercator(database, [(xmin + xmax) / 2, (ymin + ymax) / 2], view.reference)
  const rasterRequest: RasterRequest = {
    ...(await readImageSelection(database, service.layers[0], parameters, center)),
    rule: readRule(parameters.renderingRule),
    ...(parameters.bandIds?.trim() && { bandIds: readIds(parameters.bandIds, 'bandIds') }),
  }
  const format = (parameters.format || 'jpgpng').toLowerCase()
  if (!/^(lerc|bsq|bip)$/.test(format)) {
    const image = await imagery.renderImage(name, frame, rasterRequest, format)
    // JPEG files start with this byte.
    return reply.type(image[0] === 0xff ? 'image/jpeg' : 'image/png').send(image)
  }
  const tolerance = Number(parameters.compressionTolerance || 0.01)
  const noData = parameters.noData?.trim() ? Number(parameters.noData.split(',')[0]) : undefined
  if (!(tolerance >= 0) || Number.isNaN(noData))
    throw new ServiceFault(400, 'The parameters "compressionTolerance" and "noData" must be numbers.')
  const { pixelType } = parameters
  const bytes = await imagery.run('pixels', name, frame, rasterRequest, {
    format,
    pixelType,
    tolerance,
    noData,
  })
  return reply
    .type('application/octet-stream')
    .send(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length))
}

export function frameOf({ box, reference, width, height }: View): Frame {
  if (!reference.geographic && !reference.webMercator)
    throw new ServiceFault(400, 'Images are available in Web Mercator or in longitude and latitude.')
  return { box, geographic: reference.geographic, width, height }
}
