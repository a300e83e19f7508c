import { type Canvas, createCanvas, DOMMatrix, type Image, Path2D, type SKRSContext2D } from '@napi-rs/canvas'
import { dashes, hatches, hatchSide, isOpen, markerPath, styleOf } from '../../../rules/drawing/forms'
import layOutText from '../../../rules/drawing/layOutText'
import { defaultSizes } from '../../../rules/drawing/symbols'
import openImage from '../../formats/openImage'
import ServiceFault from '../../ServiceFault'
import { fontText } from './fonts'
import type { Shape } from './shapes'
import type {
  Color,
  FillSymbol,
  LineSymbol,
  MapSymbol,
  MarkerSymbol,
  PictureFillSymbol,
  PictureSymbol,
  PlacedSymbol,
  TextSymbol,
} from './types'

/** Draws symbols. Their images and patterns are cached for the next feature. */
export default class Symbols {
  #images = new Map<string, Image>()
  #hatches = new Map<string, Canvas>()

  constructor(
    private context: SKRSContext2D,
    /** Pixels per point, the unit of all sizes in symbols. */
    readonly pixelsPerPoint: number,
  ) {}

  /** Loads the images of symbols, which have to be ready before drawing begins. */
  async prepare(symbols: (MapSymbol | null | undefined)[]): Promise<void> {
    const imageData = symbols.flatMap((symbol) =>
      symbol?.type === 'corvanePMS' || symbol?.type === 'corvanePFS'
        ? (symbol.imageData ?? /^data:image\/[\w+.-]+;base64,(.+)$/.exec(symbol.url ?? '')?.[1] ?? [])
        : [],
    )
    await Promise.all(
      [...new Set(imageData)].map(async (data) => {
        if (!data || this.#images.has(data)) return
        const image = await openImage(Buffer.from(data, 'base64')).catch(() => null)
        if (image) this.#images.set(data, image)
      }),
    )
  }

  draw(symbol: MapSymbol, shape: Shape) {
    if (shape.kind === 'point') {
      for (const [x, y] of shape.lines) this.drawAt(symbol, x, y)
    } else if (symbol.type === 'corvaneSLS') {
      this.#trace(shape, false)
      this.#stroke(symbol)
    } else if (symbol.type === 'corvaneSFS' || symbol.type === 'corvanePFS') {
      this.#trace(shape, shape.kind === 'polygon')
      if (shape.kind === 'polygon') this.#fill(symbol)
      if (symbol.outline) this.#stroke(symbol.outline)
    }
  }

  drawAt(symbol: MapSymbol, x: number, y: number) {
    const { context, pixelsPerPoint } = this
    const { angle = 0, xoffset = 0, yoffset = 0 } = symbol as PlacedSymbol
    context.save()
    context.translate(x + xoffset * pixelsPerPoint, y - yoffset * pixelsPerPoint)
    context.rotate((angle * Math.PI) / 180)
    try {
      if (symbol.type === 'corvaneSMS') this.#drawSimpleMarker(symbol)
      else if (symbol.type === 'corvanePMS') this.#drawPictureMarker(symbol)
      else if (symbol.type === 'corvaneTS') this.drawText(symbol, symbol.text ?? '')
    } finally {
      // Restore the position for the next symbol, even if this one can't be drawn.
      context.restore()
    }
  }

  #drawSimpleMarker({ size = defaultSizes.marker, path, color, outline, ...symbol }: MarkerSymbol) {
    const { context } = this
    const style = styleOf(symbol.style, 'circle')
    const shape = createMarkerShape(style, size * this.pixelsPerPoint, path)
    if (color && color[3] !== 0 && !isOpen(style)) {
      context.fillStyle = toCss(color)
      context.fill(shape)
    }
    this.#stroke(outline ?? (isOpen(style) ? { color, width: 0.75 } : null), shape)
  }

  #imageOf(symbol: PictureSymbol | PictureFillSymbol): Image | undefined {
    return this.#images.get(symbol.imageData ?? symbol.url?.split(',')[1] ?? '')
  }

  #drawPictureMarker(symbol: PictureSymbol) {
    const image = this.#imageOf(symbol)
    // If an image can't be read, a plain marker still shows the location.
    if (!image) return this.#drawSimpleMarker({ type: 'corvaneSMS', color: [90, 90, 90, 255], size: 6 })
    const [width, height] = this.#sizeOf(symbol)
    this.context.drawImage(image, -width / 2, -height / 2, width, height)
  }

  #sizeOf({ width = defaultSizes.picture, height = width }: PictureSymbol | PictureFillSymbol) {
    return [width * this.pixelsPerPoint, height * this.pixelsPerPoint]
  }

  #trace({ lines }: Shape, isClosed: boolean) {
    const { context } = this
    context.beginPath()
    for (const line of lines) {
      context.moveTo(line[0], line[1])
      let [lastX, lastY] = line
      for (let i = 2; i < line.length; i += 2) {
        // Skip steps that are too short to see, but keep the last one, which closes the line.
        if (i < line.length - 2 && Math.abs(line[i] - lastX) + Math.abs(line[i + 1] - lastY) < 0.4) continue
        lastX = line[i]
        lastY = line[i + 1]
        context.lineTo(lastX, lastY)
      }
      if (isClosed) context.closePath()
    }
  }

  #fill(symbol: FillSymbol | PictureFillSymbol) {
    const { context } = this
    if (symbol.type === 'corvanePFS') {
      const image = this.#imageOf(symbol)
      if (!image) return
      const [width, height] = this.#sizeOf(symbol)
      const tile = createCanvas(clampSide(width), clampSide(height))
      tile.getContext('2d').drawImage(image, 0, 0, tile.width, tile.height)
      context.fillStyle = context.createPattern(tile, 'repeat')!
    } else {
      const style = styleOf(symbol.style, 'solid')
      if (style === 'null' || !symbol.color) return
      const hatch = hatches[style]
      context.fillStyle = hatch
        ? context.createPattern(this.#hatch(hatch, symbol.color), 'repeat')!
        : toCss(symbol.color)
    }
    context.fill('evenodd')
  }

  #hatch(path: string, color: Color): Canvas {
    const key = path + color.join()
    let tile = this.#hatches.get(key)
    if (!tile) {
      const side = Math.max(4, Math.round(hatchSide * 0.75 * this.pixelsPerPoint))
      tile = createCanvas(side, side)
      const context = tile.getContext('2d')
      context.scale(side / hatchSide, side / hatchSide)
      context.strokeStyle = toCss(color)
      context.stroke(new Path2D(path))
      this.#hatches.set(key, tile)
    }
    return tile
  }

  #stroke(line: Omit<LineSymbol, 'type'> | null | undefined, shape?: Path2D) {
    const { context } = this
    const { color, width = defaultSizes.line, style: name, opacity = 1 } = line ?? {}
    const style = styleOf(name, 'solid')
    if (!color || color[3] === 0 || !(width > 0) || style === 'null') return
    const pixels = width * this.pixelsPerPoint
    const pattern = dashes[style]
    const unit = Math.max(1, pixels)
    context.strokeStyle = toCss(color, opacity)
    context.lineWidth = pixels
    context.lineJoin = 'round'
    context.lineCap = pattern ? 'butt' : 'round'
    if (pattern) context.setLineDash(pattern.map((length) => length * unit))
    if (shape) context.stroke(shape)
    else context.stroke()
    if (pattern) context.setLineDash([])
  }

  /** Sets the font of a text symbol on the context, and returns its size in pixels. */
  setFont({ font }: TextSymbol): number {
    const size = (font?.size ?? defaultSizes.text) * this.pixelsPerPoint
    this.context.font = fontText({
      size,
      bold: font?.weight === 'bold' || font?.weight === 'bolder',
      italic: font?.style === 'italic' || font?.style === 'oblique',
      family: font?.family,
    })
    return size
  }

  drawText(symbol: TextSymbol, text: string) {
    if (!text) return
    const { context, pixelsPerPoint } = this
    const size = this.setFont(symbol)
    context.fontKerning = symbol.kerning === false ? 'none' : 'auto'
    const outlineOf = (color: Color | null | undefined, width = 0) =>
      color && width > 0 ? { color: toCss(color), size: width * pixelsPerPoint } : null
    const { horizontalAlignment, verticalAlignment, font, backgroundColor } = symbol
    layOutText(context, {
      text: String(text),
      size,
      pixelRatio: pixelsPerPoint * 0.75,
      color: toCss(symbol.color ?? [0, 0, 0, 255]),
      halo: outlineOf(symbol.haloColor, symbol.haloSize),
      background: backgroundColor ? toCss(backgroundColor) : null,
      border: outlineOf(symbol.borderLineColor, symbol.borderLineSize),
      horizontalAlignment,
      verticalAlignment,
      rightToLeft: symbol.rightToLeft,
      decoration: font?.decoration,
      rotatesLetters: symbol.rotated,
    }).paint(context)
  }
}

/** The shape of a marker, centered on its location. A custom path can have any size and position. */
function createMarkerShape(style: string, size: number, path?: string): Path2D {
  const standardPath = markerPath(style, size)
  if (standardPath) return new Path2D(standardPath)
  const shape = new Path2D()
  if (style !== 'path' || !path) {
    shape.arc(0, 0, size / 2, 0, 2 * Math.PI)
    return shape
  }
  // Drawing a path can't be interrupted, and takes time that grows with the square of its length.
  if (path.length > 100_000) throw new RangeError('The path of a symbol is too long.')
  const customPath = new Path2D(path)
  const [left, top, right, bottom] = customPath.getBounds()
  const scale = size / Math.max(right - left, bottom - top, 1e-6)
  shape.addPath(customPath, new DOMMatrix().scale(scale).translate(-(left + right) / 2, -(top + bottom) / 2))
  return shape
}

/** Limits the size of images, because a request can contain its own symbols. */
function clampSide(pixels: number): number {
  return Math.min(1024, Math.max(1, Math.round(pixels)))
}

export function toCss(color: Color, opacity = 1): string {
  if (!Array.isArray(color)) throw new ServiceFault(400, 'A color must be a list of numbers.')
  const [red, green, blue, alpha = 255] = color
  return `rgba(${red},${green},${blue},${(alpha / 255) * opacity})`
}
