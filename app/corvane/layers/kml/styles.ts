import { child, children, textOf } from '../xml'

/** How a placemark is drawn. Colors are [red, green, blue, alpha], each from 0 to 255. */
export interface KMLStyle {
  icon?: { href: string; scale: number; heading: number; hotSpot: HotSpot | null }
  iconColor?: Color
  lineColor?: Color
  lineWidth?: number
  fillColor?: Color
  isFilled?: boolean
  isOutlined?: boolean
  /** HTML with placeholders for the placemark's data. */
  balloonText?: string
  /** Completes the URLs in the balloon text. */
  resolve?: (href: string) => string
}

/** The point of an icon that marks the location, from its lower left. May be in pixels until its size is known. */
export interface HotSpot {
  x: number
  y: number
  units: [x: string | null, y: string | null]
}

type Color = [red: number, green: number, blue: number, alpha: number]

/** A document's shared styles, and those of its placemarks. */
export default class Styles {
  #shared = new Map<string, Element>()

  /** `others` are the styles of other documents, by the names that this one uses for them. */
  constructor(
    root: Element,
    private resolve: (href: string) => string,
    private others: ReadonlyMap<string, Styles> = new Map(),
  ) {
    for (const name of ['Style', 'StyleMap'])
      for (const element of root.getElementsByTagNameNS('*', name))
        if (element.id) this.#shared.set(element.id, element)
  }

  /** A placemark's own style overrides the shared style that it refers to. */
  of(placemark: Element): KMLStyle {
    const ownStyle = child(placemark, 'Style')
    return { ...this.#findShared(textOf(placemark, 'styleUrl')), ...(ownStyle && this.#read(ownStyle)) }
  }

  #findShared(url: string, depth = 0): KMLStyle | null {
    const hashIndex = url.indexOf('#')
    const other = this.others.get(url.slice(0, Math.max(0, hashIndex)))
    if (other) return other.#findShared(url.slice(hashIndex), depth + 1)
    const element = this.#shared.get(url.slice(hashIndex + 1))
    if (!element || depth > 5) return null
    if (element.localName === 'Style') return this.#read(element)
    const normal = children(element, 'Pair').find((pair) => textOf(pair, 'key') === 'normal')
    const ownStyle = child(normal, 'Style')
    return ownStyle ? this.#read(ownStyle) : this.#findShared(textOf(normal, 'styleUrl'), depth + 1)
  }

  #read(element: Element): KMLStyle {
    const style: KMLStyle = {}
    const icon = child(element, 'IconStyle')
    const href = textOf(child(icon, 'Icon'), 'href')
    if (icon) {
      const hotSpot = child(icon, 'hotSpot')
      if (href)
        style.icon = {
          href: this.resolve(href),
          scale: Number(textOf(icon, 'scale') || 1),
          heading: Number(textOf(icon, 'heading')) || 0,
          hotSpot: hotSpot && {
            x: Number(hotSpot.getAttribute('x')),
            y: Number(hotSpot.getAttribute('y')),
            units: [hotSpot.getAttribute('xunits'), hotSpot.getAttribute('yunits')],
          },
        }
      const color = colorOf(textOf(icon, 'color'))
      if (color) style.iconColor = color
    }
    const line = child(element, 'LineStyle')
    if (line) {
      style.lineColor = colorOf(textOf(line, 'color')) ?? [255, 255, 255, 255]
      style.lineWidth = Number(textOf(line, 'width') || 1)
    }
    const area = child(element, 'PolyStyle')
    if (area) {
      style.fillColor = colorOf(textOf(area, 'color')) ?? [255, 255, 255, 255]
      style.isFilled = textOf(area, 'fill') !== '0'
      style.isOutlined = textOf(area, 'outline') !== '0'
    }
    const balloonText = textOf(child(element, 'BalloonStyle'), 'text')
    if (balloonText) Object.assign(style, { balloonText, resolve: this.resolve })
    return style
  }
}

/** KML stores colors as alpha, blue, green, red. */
export function colorOf(text: string): Color | null {
  const parts = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text)
  if (!parts) return null
  const [alpha, blue, green, red] = parts.slice(1).map((part) => Number.parseInt(part, 16))
  return [red!, green!, blue!, alpha!]
}
