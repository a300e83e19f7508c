import { createCanvas } from '@napi-rs/canvas'
import type { FastifyInstance } from 'fastify'
import encode from '../maps/encode'

const [width, height] = [200, 133]

/** The default image for items without a thumbnail. */
export default function registerStaticImages(server: FastifyInstance) {
  server.get('/portal/home/images/desktopapp.png', async (_, reply) => {
    const canvas = createCanvas(width, height)
    const context = canvas.getContext('2d')
    context.fillStyle = '#dce6ec'
    context.fillRect(0, 0, width, height)
    context.fillStyle = '#9fb3c1'
    // A stack of layers.
    for (const [index, top] of [76, 58, 40].entries()) {
      context.globalAlpha = 0.5 + 0.25 * index
      context.beginPath()
      for (const [x, y] of [
        [100, top - 16],
        [148, top + 4],
        [100, top + 24],
        [52, top + 4],
      ])
        context.lineTo(x, y)
      context.fill()
    }
    return reply.type('image/png').send(await encode(canvas))
  })
}
