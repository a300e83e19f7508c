import { createCanvas } from '@napi-rs/canvas'
import type { FastifyReply } from 'fastify'
import { originOf } from '../Family'
import { readIds } from '../layers/parameters'
import encode from '../maps/encode'
import { readView, type View } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { Picture, Wanted } from './answers'
import readChoice, { inMercator } from './catalogue'
import type Frame from './Frame'
import withMask from './formats/withMask'
import type { ImageCall } from './ImageCall'
import readRule from './readRule'

/** Answers with a picture of a part of the world, with its values, or with where the picture lies. */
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
  if (!/^(lerc|bsq|bip)$/.test(format))
    return sendPicture(reply, await imagery.ask('picture', name, frame, wanted), format)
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
    throw new ServiceFault(400, 'Pictures come in web Mercator or in longitude and latitude.')
  return { box, geographic: reference.geographic, width, height }
}

/** "jpgpng" is a photograph where it fills the whole picture, and keeps its gaps where it doesn't. */
async function sendPicture(reply: FastifyReply, picture: Picture, format: string): Promise<unknown> {
  const { width, height, bytes, mask } = picture
  const isWhole = () => bytes.every((value, index) => index % 4 !== 3 || value === 255)
  const isPhotograph = /^jpe?g$/.test(format) || (format === 'jpgpng' && isWhole())
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const data = context.createImageData(width, height)
  data.data.set(bytes)
  context.putImageData(data, 0, 0)
  if (!isPhotograph) return reply.type('image/png').send(await encode(canvas))
  const jpeg = await encode(canvas, 'image/jpeg')
  return reply.type('image/jpeg').send(mask?.includes(0) ? withMask(jpeg, mask) : jpeg)
}
