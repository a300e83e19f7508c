import { createMark } from '../../layers/drawing/marks'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import { toPoints } from '../../symbols/units'

/** Image pixels per screen pixel, so that the marker is sharp on paper, too. */
const pixelRatio = 4

/** Converts a marker with a path to an image of the same size, because few print services can draw paths. */
export default function pathToImage(json: SymbolJSON): SymbolJSON {
  const { box, paint } = createMark(new SimpleMarkerSymbol(json), () => undefined)!
  const [left, top, right, bottom] = box
  // In a square, the path keeps its shape even if a service only supports one size for both sides.
  const size = Math.max(right - left, bottom - top)
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = Math.ceil(size * pixelRatio) || 1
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
