import { markOf } from '../../layers/drawing/marks'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import { toPoints } from '../../symbols/units'

/** Pixels of the picture for each of the screen: sharp on paper, too. */
const fineness = 4

/** A marker that is drawn by a path as a picture of the same size: few print services read paths. */
export default function pictureOfPath(json: SymbolJSON): SymbolJSON {
  const { box, paint } = markOf(new SimpleMarkerSymbol(json), () => undefined)!
  const [left, top, right, bottom] = box
  // In a square a path keeps its shape where a service knows one size only.
  const size = Math.max(right - left, bottom - top)
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = Math.ceil(size * fineness) || 1
  const context = canvas.getContext('2d')!
  context.scale(canvas.width / size, canvas.width / size)
  context.translate((size - left - right) / 2, (size - top - bottom) / 2)
  paint(context)
  return {
    type: 'corvanePMS',
    imageData: canvas.toDataURL('image/png').replace(/^[^,]*,/, ''),
    angle: json['angle'],
    contentType: 'image/png',
    height: toPoints(size),
    width: toPoints(size),
    xoffset: json['xoffset'],
    yoffset: json['yoffset'],
  }
}
