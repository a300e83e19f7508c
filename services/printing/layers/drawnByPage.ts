import { type DrawnLayer, paintShapes } from '../../maps/drawing/paintLayers'
import readLayers, { type Picture } from '../../maps/readLayers'
import type { ReadRecords } from '../../maps/readRecords'
import type { Printable } from './Printable'

/** Layers that the page draws on the screen. Their labels avoid those of all other such layers. */
export default function drawnByPage(picture: Picture, read: ReadRecords): Pick<Printable, 'paint' | 'named'> {
  for (const layer of picture.layers) layer.isInOrder = true
  const named = picture.layers.some(({ drawingInfo }) => drawingInfo.labelingInfo?.length)
    ? ([] as DrawnLayer[])
    : undefined
  return {
    named,
    paint: async (context) => {
      const drawn = await paintShapes(context, picture.view, await readLayers(picture, read))
      named?.splice(0, named.length, ...drawn.filter(({ names }) => names.length))
    },
  }
}
