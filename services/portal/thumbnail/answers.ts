import { createCanvas } from '@napi-rs/canvas'
import { sharingRoom } from '../../formats/openPicture'
import { encodeHere } from '../../maps/encode'
import ask from '../../thread/ask'
import readDrawing, { type Part } from '../../vectorTiles/drawing/readDrawing'

const answers = {
  async draw(styleUrl: string, part: Part): Promise<Uint8Array> {
    const canvas = createCanvas(part.width, part.height)
    const read = async (address: string) => Buffer.from(await ask<Uint8Array>('read', address))
    const drawing = await sharingRoom(() => readDrawing(styleUrl, part, read))
    drawing.paint(canvas.getContext('2d'))
    return encodeHere(canvas, 'image/png')
  },
}
export default answers
