import { createCanvas } from '@napi-rs/canvas'
import { withSharedPixelLimit } from '../../formats/openImage'
import { encodeSync } from '../../maps/encode'
import callMainThread from '../../thread/callMainThread'
import loadVectorTiles, { type ImageView } from '../../vectorTiles/drawing/loadVectorTiles'

const handlers = {
  async draw(styleUrl: string, view: ImageView): Promise<Uint8Array> {
    const canvas = createCanvas(view.width, view.height)
    const read = async (url: string) => Buffer.from(await callMainThread<Uint8Array>('read', url))
    const drawing = await withSharedPixelLimit(() => loadVectorTiles(styleUrl, view, read))
    drawing.paint(canvas.getContext('2d'))
    return encodeSync(canvas, 'image/png')
  },
}
export default handlers
