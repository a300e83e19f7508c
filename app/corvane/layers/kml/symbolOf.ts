import Color from '../../Color'
import type MapSymbol from '../../symbols/MapSymbol'
import PictureMarkerSymbol from '../../symbols/PictureMarkerSymbol'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import type { KMLShape } from './shapes'
import type { KMLStyle } from './styles'

/** The size in pixels of an icon with the scale 1. */
const iconSize = 32
const defaultColor: [number, number, number, number] = [226, 119, 40, 255]

export default function symbolOf(type: KMLShape['type'], style: KMLStyle): MapSymbol {
  const { icon, iconColor = defaultColor, lineColor = defaultColor, lineWidth = 1 } = style
  const { fillColor = [...defaultColor.slice(0, 3), 100], isFilled = true, isOutlined = true } = style
  const createLine = () => new SimpleLineSymbol('solid', Color.fromJson(lineColor), lineWidth)
  if (type === 'polyline') return createLine()
  if (type === 'polygon') {
    const fill = Color.fromJson(fillColor)
    return new SimpleFillSymbol(isFilled ? 'solid' : 'none', isOutlined ? createLine() : null, fill)
  }
  if (!icon?.href) {
    const outline = new SimpleLineSymbol('solid', [255, 255, 255], 1)
    return new SimpleMarkerSymbol('circle', 12, outline, Color.fromJson(iconColor))
  }
  const size = iconSize * icon.scale
  const symbol = new PictureMarkerSymbol(icon.href, size, size)
  // The hot spot is relative to the icon's lower left, but the offset to its center.
  const { x, y } = icon.hotSpot ?? { x: 0.5, y: 0.5 }
  symbol.setOffset((0.5 - x) * size, (0.5 - y) * size)
  symbol.setAngle(icon.heading)
  return symbol
}
