import { createHash } from 'node:crypto'
import { createCanvas } from '@napi-rs/canvas'
import { withSharedPixelLimit } from '../../formats/openImage'
import writeJson from '../../requests/writeJson'
import { encodeSync, type ImageType } from '../encode'
import type { View } from '../readMap'
import { paintSwatch, swatchesOf } from '../swatches'
import paintLayers, { type LoadedLayer } from './paintLayers'
import type { DrawingInfo, MapSymbol } from './types'
import writeAllPixels from './writeAllPixels'

export interface Drawing {
  view: View
  layers: LoadedLayer[]
  background?: string
  type: ImageType
}

/** How a layer is drawn, and what else a legend says about it. */
export interface LegendLayer {
  drawingInfo: DrawingInfo
  [member: string]: unknown
}

/** One canvas for all images, because the memory of a canvas is released late. */
const canvas = createCanvas(1, 1)

const handlers = {
  async draw({ view, layers, background, type }: Drawing): Promise<Uint8Array> {
    canvas.width = view.width
    canvas.height = view.height
    const context = canvas.getContext('2d')
    if (background) {
      context.fillStyle = background
      context.fillRect(0, 0, view.width, view.height)
    } else writeAllPixels(context)
    await withSharedPixelLimit(() => paintLayers(context, view, layers))
    return encodeSync(canvas, type)
  },

  async legend(layers: LegendLayer[], size: number): Promise<string> {
    /** Each symbol is drawn only once, because a request can contain a layer many times. */
    const cache = new Map<string, Awaited<ReturnType<typeof draw>>>()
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
    const results = []
    for (const { drawingInfo, ...layer } of layers) {
      const legend = []
      for (const { symbol, ...swatch } of swatchesOf(drawingInfo.renderer)) {
        const key = JSON.stringify([symbol, drawingInfo.transparency])
        const image = cache.get(key) ?? (await draw(symbol, drawingInfo))
        cache.set(key, image)
        legend.push({ ...swatch, ...image })
      }
      results.push({ ...layer, legend })
    }
    return writeJson({ layers: results })
  },
}
export type Handlers = typeof handlers
export default handlers
