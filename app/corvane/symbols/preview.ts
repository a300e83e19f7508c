import Color from '../Color'
import type { Fill, Tile } from '../layers/drawing/fills'
import { lookOf, withVisuals } from '../layers/drawing/looks'
import { fitted, rimOf } from '../layers/drawing/marks'
import { type Box, formOf } from '../layers/drawing/paths'
import type { Stroke } from '../layers/drawing/strokes'
import type MapSymbol from './MapSymbol'
import { getShapeDescriptors, isFill, isMarker, isPicture, isText, type Shape } from './shapes'
import type TextSymbol from './TextSymbol'

export type Form = Exclude<Shape, { type: 'image' | 'text' }>

export interface PreviewOptions {
  /** Pixels. */
  width?: number
  height?: number
  /** Replaces the symbol's own shape, but keeps its fill and outline. */
  shape?: Form | null
  /** Replaces the symbol's own color. */
  color?: Color | null
  /** From 0 to 1. */
  opacity?: number
  /** Returns the scale for a symbol of a given size. By default, symbols that are too large are scaled to fit. */
  scale?: (room: { width: number; height: number }) => number
}

/** Draws a small image of a symbol for lists, legends, and choosers, centered and scaled down to fit. */
export function drawSymbol(symbol: MapSymbol, options: PreviewOptions = {}): SVGSVGElement {
  const { width = 30, height = 30, color, opacity, shape } = options
  const shown = withVisuals(symbol, color ? { color } : {})
  const { content, box } = contentOf(opacity == null ? shown : faint(shown, opacity), shape)
  const angle = 'angle' in symbol ? Number(symbol.angle) : 0
  const room = turned(box, angle)
  const scale = (options.scale ?? fitInto(width, height))(room)
  const [x, y] = [-(box[0] + box[2]) / 2, -(box[1] + box[3]) / 2]
  const turn = angle ? ` rotate(${angle})` : ''
  const transform = `translate(${width / 2} ${height / 2}) scale(${scale})${turn} translate(${x} ${y})`
  const picture = svg('svg', { width, height, viewBox: `0 0 ${width} ${height}`, 'aria-hidden': true })
  const group = svg('g', { transform, ...(isPicture(symbol) && opacity != null && { opacity }) })
  group.append(...content)
  picture.append(group)
  return picture
}

/** Applies opacity to fills and outlines alike, as on a transparent layer. */
function faint<T extends MapSymbol>(symbol: T, opacity: number): T {
  const copy = withVisuals(symbol, {})
  const { color } = copy
  if (color) copy.color = new Color([...color.toRgb(), color.a * opacity])
  if ((isFill(copy) || isMarker(copy)) && copy.outline) copy.outline = faint(copy.outline, opacity)
  return copy
}

function fitInto(width: number, height: number) {
  return (room: { width: number; height: number }) => {
    const [wide, high] = [room.width / width, room.height / height]
    if (wide <= 1 && high <= 1) return 1
    return wide > high ? (width - 5) / room.width : (height - 5) / room.height
  }
}

function contentOf(symbol: MapSymbol, shape?: Form | null): { content: SVGElement[]; box: Box } {
  if (isText(symbol) && symbol.verticalAlignment !== 'baseline')
    // The preview is centered, so the text's vertical alignment doesn't matter.
    return contentOf(Object.assign(Object.create(symbol), { verticalAlignment: 'baseline' }), shape)
  const look = lookOf(symbol, () => {})
  if (isPicture(symbol) && !shape) {
    const { url: href, width, height } = symbol
    const [x, y] = [-width / 2, -height / 2]
    return {
      content: [svg('image', { href, x, y, width, height, preserveAspectRatio: 'none' })],
      box: look.mark!.box,
    }
  }
  if (isText(symbol)) return { content: textOf(symbol), box: look.mark?.box ?? [0, 0, 0, 0] }
  const form = shape ?? (getShapeDescriptors(symbol).defaultShape as Form)
  const { box } = formOf(form)
  const attributes = strokeAttributes(isMarker(symbol) ? rimOf(symbol) : look.stroke)
  const fill = isMarker(symbol) ? (symbol.color?.toCss(true) ?? null) : look.fill
  const pattern = fill && typeof fill !== 'string' ? patternOf(fill) : null
  attributes['fill'] = pattern ? `url(#${pattern.id})` : ((fill as Fill | null) ?? 'none')
  const element = elementOf(form, attributes)
  const content = pattern ? [pattern, element] : [element]
  if (!isMarker(symbol) || symbol.style !== 'path' || shape) return { content, box }
  const fit = fitted(formOf(form), symbol.size)
  element.setAttribute('transform', String(fit.fit))
  element.setAttribute('vector-effect', 'non-scaling-stroke')
  return { content, box: fit.box }
}

function elementOf(form: Form, attributes: Record<string, unknown>): SVGElement {
  if (form.type === 'path') return svg('path', { d: form.path.replace(/\s*E\s*$/, ''), ...attributes })
  const { type, ...place } = form
  return svg(type, { ...place, ...attributes })
}

function strokeAttributes(stroke: Stroke | null): Record<string, unknown> {
  if (!stroke) return { stroke: 'none' }
  const { color, width, dashes, cap, join, miterLimit } = stroke
  return {
    stroke: color,
    'stroke-width': width,
    'stroke-linecap': cap,
    'stroke-linejoin': join,
    'stroke-miterlimit': miterLimit,
    ...(dashes.length && { 'stroke-dasharray': dashes.join(' ') }),
  }
}

function patternOf({ width, height, hatch, picture }: Tile): SVGElement {
  // Previews are stored as markup, and appear next to others on a page, so each ID has to be unique.
  const id = `fill-${crypto.getRandomValues(new Uint32Array(2)).join('-')}`
  const pattern = svg('pattern', { id, width, height, patternUnits: 'userSpaceOnUse' })
  if (hatch) pattern.append(svg('path', { d: hatch.path, stroke: hatch.color, fill: 'none' }))
  if (picture) pattern.append(svg('image', { href: picture.url, width, height, preserveAspectRatio: 'none' }))
  return pattern
}

function textOf({ text, font, color, haloColor, haloSize, horizontalAlignment }: TextSymbol): SVGElement[] {
  const anchor = { left: 'start', justify: 'start', center: 'middle', right: 'end' }[horizontalAlignment]
  const element = svg('text', {
    style: `font: ${font.toCss()}`,
    fill: color?.toCss(true) ?? 'none',
    'text-anchor': anchor,
    'text-decoration': font.decoration,
    ...(haloColor && {
      stroke: haloColor.toCss(true),
      'stroke-width': 2 * haloSize,
      'stroke-linejoin': 'round',
      'paint-order': 'stroke',
    }),
  })
  element.textContent = text
  return [element]
}

function turned([left, top, right, bottom]: Box, angle: number): { width: number; height: number } {
  const [cos, sin] = [
    Math.abs(Math.cos((angle * Math.PI) / 180)),
    Math.abs(Math.sin((angle * Math.PI) / 180)),
  ]
  const [width, height] = [right - left, bottom - top]
  return { width: width * cos + height * sin, height: width * sin + height * cos }
}

/** Creates an SVG element. */
export function svg<K extends keyof SVGElementTagNameMap>(
  name: K,
  attributes: object,
): SVGElementTagNameMap[K] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name)
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value))
  return element
}
