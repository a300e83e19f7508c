import Color from '../Color'
import type { Fill, Tile } from '../layers/drawing/fills'
import { createLook, withVisuals } from '../layers/drawing/looks'
import { fitToSize, getOutline } from '../layers/drawing/marks'
import { type Box, createMarkerPath } from '../layers/drawing/paths'
import type { Stroke } from '../layers/drawing/strokes'
import type MapSymbol from './MapSymbol'
import { getShapeDescriptors, isFill, isMarker, isPicture, isText, type Shape } from './shapes'
import type TextSymbol from './TextSymbol'

export type VectorShape = Exclude<Shape, { type: 'image' | 'text' }>

export interface PreviewOptions {
  /** Pixels. */
  width?: number
  height?: number
  /** Replaces the symbol's own shape, but keeps its fill and outline. */
  shape?: VectorShape | null
  /** Replaces the symbol's own color. */
  color?: Color | null
  /** From 0 to 1. */
  opacity?: number
  /** Returns the scale for a symbol of a given size. By default, symbols that are too large are scaled to fit. */
  scale?: (size: { width: number; height: number }) => number
}

/** Draws a small image of a symbol for lists, legends, and choosers, centered and scaled down to fit. */
export function drawSymbol(symbol: MapSymbol, options: PreviewOptions = {}): SVGSVGElement {
  const { width = 30, height = 30, color, opacity, shape } = options
  const colored = withVisuals(symbol, color ? { color } : {})
  const { content, box } = createContent(opacity == null ? colored : withOpacity(colored, opacity), shape)
  const angle = 'angle' in symbol ? Number(symbol.angle) : 0
  const size = getRotatedSize(box, angle)
  const scale = (options.scale ?? scaleToFit(width, height))(size)
  const [x, y] = [-(box[0] + box[2]) / 2, -(box[1] + box[3]) / 2]
  const rotation = angle ? ` rotate(${angle})` : ''
  const transform = `translate(${width / 2} ${height / 2}) scale(${scale})${rotation} translate(${x} ${y})`
  const preview = createSvg('svg', { width, height, viewBox: `0 0 ${width} ${height}`, 'aria-hidden': true })
  const group = createSvg('g', { transform, ...(isPicture(symbol) && opacity != null && { opacity }) })
  group.append(...content)
  preview.append(group)
  return preview
}

/** Applies opacity to fills and outlines alike, as on a transparent layer. */
function withOpacity<T extends MapSymbol>(symbol: T, opacity: number): T {
  const copy = withVisuals(symbol, {})
  const { color } = copy
  if (color) copy.color = new Color([...color.toRgb(), color.a * opacity])
  if ((isFill(copy) || isMarker(copy)) && copy.outline) copy.outline = withOpacity(copy.outline, opacity)
  return copy
}

function scaleToFit(width: number, height: number) {
  return (size: { width: number; height: number }) => {
    const [widthRatio, heightRatio] = [size.width / width, size.height / height]
    if (widthRatio <= 1 && heightRatio <= 1) return 1
    return widthRatio > heightRatio ? (width - 5) / size.width : (height - 5) / size.height
  }
}

function createContent(symbol: MapSymbol, shape?: VectorShape | null): { content: SVGElement[]; box: Box } {
  if (isText(symbol) && symbol.verticalAlignment !== 'baseline')
    // The preview is centered, so the text's vertical alignment doesn't matter.
    return createContent(Object.assign(Object.create(symbol), { verticalAlignment: 'baseline' }), shape)
  const look = createLook(symbol, () => {})
  if (isPicture(symbol) && !shape) {
    const { url: href, width, height } = symbol
    const [x, y] = [-width / 2, -height / 2]
    return {
      content: [createSvg('image', { href, x, y, width, height, preserveAspectRatio: 'none' })],
      box: look.mark!.box,
    }
  }
  if (isText(symbol)) return { content: createText(symbol), box: look.mark?.box ?? [0, 0, 0, 0] }
  const vectorShape = shape ?? (getShapeDescriptors(symbol).defaultShape as VectorShape)
  const { box } = createMarkerPath(vectorShape)
  const attributes = getStrokeAttributes(isMarker(symbol) ? getOutline(symbol) : look.stroke)
  const fill = isMarker(symbol) ? (symbol.color?.toCss(true) ?? null) : look.fill
  const pattern = fill && typeof fill !== 'string' ? createPattern(fill) : null
  attributes['fill'] = pattern ? `url(#${pattern.id})` : ((fill as Fill | null) ?? 'none')
  const element = createElement(vectorShape, attributes)
  const content = pattern ? [pattern, element] : [element]
  if (!isMarker(symbol) || symbol.style !== 'path' || shape) return { content, box }
  const scaled = fitToSize(createMarkerPath(vectorShape), symbol.size)
  element.setAttribute('transform', String(scaled.fit))
  element.setAttribute('vector-effect', 'non-scaling-stroke')
  return { content, box: scaled.box }
}

function createElement(shape: VectorShape, attributes: Record<string, unknown>): SVGElement {
  if (shape.type === 'path')
    return createSvg('path', { d: shape.path.replace(/\s*E\s*$/, ''), ...attributes })
  const { type, ...dimensions } = shape
  return createSvg(type, { ...dimensions, ...attributes })
}

function getStrokeAttributes(stroke: Stroke | null): Record<string, unknown> {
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

function createPattern({ width, height, hatch, imageSource }: Tile): SVGElement {
  // Previews are stored as markup, and appear next to others on a page, so each ID has to be unique.
  const id = `fill-${crypto.getRandomValues(new Uint32Array(2)).join('-')}`
  const pattern = createSvg('pattern', { id, width, height, patternUnits: 'userSpaceOnUse' })
  if (hatch) pattern.append(createSvg('path', { d: hatch.path, stroke: hatch.color, fill: 'none' }))
  if (imageSource)
    pattern.append(createSvg('image', { href: imageSource.url, width, height, preserveAspectRatio: 'none' }))
  return pattern
}

function createText({
  text,
  font,
  color,
  haloColor,
  haloSize,
  horizontalAlignment,
}: TextSymbol): SVGElement[] {
  const anchor = { left: 'start', justify: 'start', center: 'middle', right: 'end' }[horizontalAlignment]
  const element = createSvg('text', {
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

function getRotatedSize([left, top, right, bottom]: Box, angle: number): { width: number; height: number } {
  const [cos, sin] = [
    Math.abs(Math.cos((angle * Math.PI) / 180)),
    Math.abs(Math.sin((angle * Math.PI) / 180)),
  ]
  const [width, height] = [right - left, bottom - top]
  return { width: width * cos + height * sin, height: width * sin + height * cos }
}

export function createSvg<K extends keyof SVGElementTagNameMap>(
  name: K,
  attributes: object,
): SVGElementTagNameMap[K] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name)
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value))
  return element
}
