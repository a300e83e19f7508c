import { type DrawnLayer, paintShapes } from '../../maps/drawing/paintLayers'
import readLayers, { type ImageRequest } from '../../maps/readLayers'
import type { ReadRecords } from '../../maps/readRecords'
import type { Printable } from './Printable'

/** Layers that the page draws on the screen. Their labels avoid those of all other such layers. */
export default function createPagePainter(
  request: ImageRequest,
  read: ReadRecords,
): Pick<Printable, 'paint' | 'labeledLayers'> {
  for (const layer of request.layers) layer.keepsOrder = true
  const labeledLayers = request.layers.some(({ drawingInfo }) => drawingInfo.labelingInfo?.length)
    ? ([] as DrawnLayer[])
    : undefined
  return {
    labeledLayers,
    paint: async (context) => {
      const drawnLayers = await paintShapes(context, request.view, await readLayers(request, read))
      labeledLayers?.splice(
        0,
        labeledLayers.length,
        ...drawnLayers.filter(({ labelClasses }) => labelClasses.length),
      )
    },
  }
}
