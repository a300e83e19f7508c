import type MapSymbol from 'corvane/symbols/MapSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'

const defaultSize = 16
const margin = 14

/** A frame that marks a point without hiding its symbol. */
export default function createFrameSymbol(symbol: MapSymbol | null | undefined): SimpleMarkerSymbol {
  const { size = defaultSize, width = size, height = size, ...offset } = (symbol ?? {}) as Partial<Marker>
  const outline = new SimpleLineSymbol('solid', [0, 255, 255], 3)
  const frame = new SimpleMarkerSymbol('square', Math.max(width, height) + margin, outline, [0, 0, 0, 0])
  return frame.setOffset(offset.xoffset ?? 0, offset.yoffset ?? 0)
}

type Marker = Record<'size' | 'width' | 'height' | 'xoffset' | 'yoffset', number>
