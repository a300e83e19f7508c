import { createHash } from 'node:crypto'
import { createCanvas } from '@napi-rs/canvas'
import { sharingRoom } from '../../formats/openPicture'
import writeAnswer from '../../requests/writeAnswer'
import { encodeHere, type PictureType } from '../encode'
import type { View } from '../readMap'
import { paintSwatch, swatchesOf } from '../swatches'
import paintLayers, { type ReadLayer } from './paintLayers'
import type { DrawingInfo, MapSymbol } from './types'

export interface Drawing {
  view: View
  layers: ReadLayer[]
  background?: string
  type: PictureType
}

/** How a layer is drawn, and what else a legend says about it. */
export interface LegendLayer {
  drawingInfo: DrawingInfo
  [member: string]: unknown
}

/** One canvas for all images, because the memory of a canvas is released late. */
const canvas = createCanvas(1, 1)

const answers = {
  async draw({ view, layers, background, type }: Drawing): Promise<Uint8Array> {
    canvas.width = view.width
    canvas.height = view.height
    const context = canvas.getContext('2d')
    if (background) {
      context.fillStyle = background
      context.fillRect(0, 0, view.width, view.height)
    }
    await sharingRoom(() => paintLayers(context, view, layers))
    return encodeHere(canvas, type)
  },

  async legend(layers: LegendLayer[], size: number): Promise<string> {
    /** Each symbol is drawn only once, because a request can contain a layer many times. */
    const drawn = new Map<string, Awaited<ReturnType<typeof draw>>>()
    const draw = async (symbol: MapSymbol, drawingInfo: DrawingInfo) => {
      canvas.width = canvas.height = size
      await paintSwatch(canvas.getContext('2d'), symbol, drawingInfo, size, 96)
      const data = canvas.encodeSync('png')
      return {
        url: createHash('md5').update(data).digest('hex'),
        imageData: data.toString('base64'),
        contentType: 'image/png',
        width: size,
        height: size,
      }
    }
    const told = []
    for (const { drawingInfo, ...layer } of layers) {
      const legend = []
      for (const { symbol, ...swatch } of swatchesOf(drawingInfo.renderer)) {
        const key = JSON.stringify([symbol, drawingInfo.transparency])
        const picture = drawn.get(key) ?? (await draw(symbol, drawingInfo))
        drawn.set(key, picture)
        legend.push({ ...swatch, ...picture })
      }
      told.push({ ...layer, legend })
    }
    return writeAnswer({ layers: told })
  },
}
export type Answers = typeof answers
export default answers
