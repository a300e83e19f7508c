import { createCanvas } from '@napi-rs/canvas'
import { sharingRoom } from '../../formats/openPicture'
import { encodeHere, type PictureType } from '../encode'
import type { View } from '../readMap'
import paintLayers, { type ReadLayer } from './paintLayers'

export interface Drawing {
  view: View
  layers: ReadLayer[]
  background?: string
  type: PictureType
}

/** One for all, since what a canvas takes comes back late. */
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
}
export type Answers = typeof answers
export default answers
