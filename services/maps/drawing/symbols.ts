import { type Canvas, createCanvas, type Image, Path2D, type SKRSContext2D } from '@napi-rs/canvas'
import openPicture from '../../formats/openPicture'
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
  TextSymbol,
} from './types'

/** Draws symbols; what has to be loaded or made for them is kept for the next feature. */
export default class Symbols {
  #pictures = new Map<string, Image>()
  #hatches = new Map<string, Canvas>()

  constructor(
    private context: SKRSContext2D,
    /** Pixels of a point, the unit of all symbols' measures. */
    readonly point: number,
  ) {}

  /** Pictures have to be there before the drawing begins. */
  async prepare(symbols: (MapSymbol | null | undefined)[]): Promise<void> {
    const wanted = symbols.flatMap((symbol) =>
      symbol?.type === 'corvanePMS' || symbol?.type === 'corvanePFS'
        ? (symbol.imageData ?? /^data:image\/[\w+.-]+;base64,(.+)$/.exec(symbol.url ?? '')?.[1] ?? [])
        : [],
    )
    await Promise.all(
      [...new Set(wanted)].map(async (data) => {
        if (!data || this.#pictures.has(data)) return
        const picture = await openPicture(Buffer.from(data, 'base64')).catch(() => null)
        if (picture) this.#pictures.set(data, picture)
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
    const { context, point } = this
    if (!('angle' in symbol || 'xoffset' in symbol || 'yoffset' in symbol)) return this.#marker(symbol, x, y)
    const { angle = 0, xoffset = 0, yoffset = 0 } = symbol
    context.save()
    context.translate(x + xoffset * point, y - yoffset * point)
    // Symbols turn to the left, the canvas to the right.
    context.rotate((-angle * Math.PI) / 180)
    this.#marker(symbol, 0, 0)
    context.restore()
  }

  #marker(symbol: MapSymbol, x: number, y: number) {
    if (symbol.type === 'corvaneSMS') this.#simpleMarker(symbol, x, y)
    else if (symbol.type === 'corvanePMS') this.#picture(symbol, x, y)
    else if (symbol.type === 'corvaneTS') this.text(symbol, symbol.text ?? '', x, y)
  }

  #simpleMarker(symbol: MarkerSymbol, x: number, y: number) {
    const { context } = this
    const radius = ((symbol.size ?? 8) * this.point) / 2
    const style = symbol.style?.replace('corvaneSMS', '') ?? 'Circle'
    if (symbol.path) return this.#ownShape(symbol, x, y, 2 * radius)
    context.beginPath()
    if (style === 'Cross' || style === 'X') {
      const reach = style === 'X' ? radius * Math.SQRT1_2 : radius
      const turned = style === 'X' ? reach : 0
      context.moveTo(x - reach, y - turned)
      context.lineTo(x + reach, y + turned)
      context.moveTo(x + turned, y - reach)
      context.lineTo(x - turned, y + reach)
      const line = symbol.outline ?? { type: 'corvaneSLS', color: symbol.color, width: 1 }
      return this.#stroke({ ...line, color: line.color ?? symbol.color })
    }
    if (style === 'Square') context.rect(x - radius, y - radius, 2 * radius, 2 * radius)
    else if (style === 'Diamond')
      this.#corners([
        [x, y - radius],
        [x + radius, y],
        [x, y + radius],
        [x - radius, y],
      ])
    else if (style === 'Triangle')
      this.#corners([
        [x, y - radius],
        [x + radius, y + radius],
        [x - radius, y + radius],
      ])
    else context.arc(x, y, radius, 0, 2 * Math.PI)
    if (symbol.color?.[3] !== 0 && symbol.color) {
      context.fillStyle = css(symbol.color)
      context.fill()
    }
    if (symbol.outline) this.#stroke(symbol.outline)
  }

  #corners(corners: [number, number][]) {
    for (const [index, [x, y]] of corners.entries())
      index ? this.context.lineTo(x, y) : this.context.moveTo(x, y)
    this.context.closePath()
  }

  #ownShape(symbol: MarkerSymbol, x: number, y: number, size: number) {
    const { context } = this
    // It is drawn in one go that nothing can stop, and takes the square of its length.
    if (symbol.path!.length > 100_000) throw new RangeError('The path of a symbol is too long.')
    const path = new Path2D(symbol.path)
    const [left, top, right, bottom] = path.getBounds()
    const scale = size / Math.max(right - left, bottom - top, 1e-6)
    context.save()
    context.translate(x, y)
    context.scale(scale, scale)
    context.translate(-(left + right) / 2, -(top + bottom) / 2)
    if (symbol.color) {
      context.fillStyle = css(symbol.color)
      context.fill(path)
    }
    if (symbol.outline?.color && symbol.outline.width) {
      context.strokeStyle = css(symbol.outline.color)
      context.lineWidth = (symbol.outline.width * this.point) / scale
      context.stroke(path)
    }
    context.restore()
  }

  #pictureOf(symbol: PictureSymbol | PictureFillSymbol): Image | undefined {
    return this.#pictures.get(symbol.imageData ?? symbol.url?.split(',')[1] ?? '')
  }

  #picture(symbol: PictureSymbol, x: number, y: number) {
    const picture = this.#pictureOf(symbol)
    // A picture that can't be read leaves a plain mark: the place is there all the same.
    if (!picture) return this.#simpleMarker({ type: 'corvaneSMS', color: [90, 90, 90, 255], size: 6 }, x, y)
    const width = symbol.width ? symbol.width * this.point : picture.width
    const height = symbol.height ? symbol.height * this.point : picture.height
    this.context.drawImage(picture, x - width / 2, y - height / 2, width, height)
  }

  #trace({ lines }: Shape, closed: boolean) {
    const { context } = this
    context.beginPath()
    for (const line of lines) {
      context.moveTo(line[0], line[1])
      let [lastX, lastY] = line
      for (let i = 2; i < line.length; i += 2) {
        // Steps that nobody sees only cost time; the last one closes the line.
        if (i < line.length - 2 && Math.abs(line[i] - lastX) + Math.abs(line[i + 1] - lastY) < 0.4) continue
        lastX = line[i]
        lastY = line[i + 1]
        context.lineTo(lastX, lastY)
      }
      if (closed) context.closePath()
    }
  }

  #fill(symbol: FillSymbol | PictureFillSymbol) {
    const { context } = this
    if (symbol.type === 'corvanePFS') {
      const picture = this.#pictureOf(symbol)
      if (!picture) return
      const tile = createCanvas(
        sideOf(symbol.width ? symbol.width * this.point : picture.width),
        sideOf(symbol.height ? symbol.height * this.point : picture.height),
      )
      tile.getContext('2d').drawImage(picture, 0, 0, tile.width, tile.height)
      context.fillStyle = context.createPattern(tile, 'repeat')!
    } else {
      const style = symbol.style?.replace('corvaneSFS', '') ?? 'Solid'
      if (style === 'Null' || !symbol.color) return
      context.fillStyle =
        style === 'Solid'
          ? css(symbol.color)
          : context.createPattern(this.#hatch(style, symbol.color), 'repeat')!
    }
    context.fill('evenodd')
  }

  #hatch(style: string, color: Color): Canvas {
    const key = style + color.join()
    let tile = this.#hatches.get(key)
    if (!tile) {
      const size = Math.max(4, Math.round(6 * this.point))
      tile = createCanvas(size, size)
      const context = tile.getContext('2d')
      context.strokeStyle = css(color)
      context.lineWidth = Math.max(1, 0.75 * this.point)
      const middle = Math.floor(size / 2) + 0.5
      const draw = (ax: number, ay: number, bx: number, by: number) => {
        context.moveTo(ax, ay)
        context.lineTo(bx, by)
      }
      if (style === 'Horizontal' || style === 'Cross') draw(0, middle, size, middle)
      if (style === 'Vertical' || style === 'Cross') draw(middle, 0, middle, size)
      // Drawn over the tile's corners too, so that its lines go on in the next one.
      for (const shift of [-size, 0, size]) {
        if (style === 'ForwardDiagonal' || style === 'DiagonalCross')
          draw(shift - 1, -1, shift + size + 1, size + 1)
        if (style === 'BackwardDiagonal' || style === 'DiagonalCross')
          draw(shift - 1, size + 1, shift + size + 1, -1)
      }
      context.stroke()
      this.#hatches.set(key, tile)
    }
    return tile
  }

  #stroke({ color, width = 1, style = 'Solid' }: LineSymbol) {
    const { context } = this
    if (!color || color[3] === 0 || !(width > 0) || style === 'corvaneSLSNull') return
    const pixels = width * this.point
    const dashes = dashesOf[style.replace('corvaneSLS', '')]
    const unit = Math.max(1, pixels)
    context.strokeStyle = css(color)
    context.lineWidth = pixels
    context.lineJoin = 'round'
    context.lineCap = dashes ? 'butt' : 'round'
    if (dashes) context.setLineDash(dashes.map((length) => length * unit))
    context.stroke()
    if (dashes) context.setLineDash([])
  }

  /** The font of a text symbol, set on the context. */
  setFont({ font }: TextSymbol): number {
    const size = (font?.size ?? 9) * this.point
    this.context.font = fontText({
      size,
      bold: font?.weight === 'bold' || font?.weight === 'bolder',
      italic: font?.style === 'italic' || font?.style === 'oblique',
      family: font?.family,
    })
    return size
  }

  text(symbol: TextSymbol, text: string, x: number, y: number) {
    const { context } = this
    const size = this.setFont(symbol)
    context.textAlign = symbol.horizontalAlignment ?? 'center'
    context.direction = symbol.rightToLeft ? 'rtl' : 'ltr'
    context.textBaseline = (
      { baseline: 'alphabetic', top: 'top', middle: 'middle', bottom: 'bottom' } as const
    )[symbol.verticalAlignment ?? 'middle']
    const lines = String(text).split('\n')
    for (const [index, line] of lines.entries()) {
      const top = y + (index - (lines.length - 1) / 2) * size * 1.15
      if (symbol.haloColor && symbol.haloSize) {
        context.strokeStyle = css(symbol.haloColor)
        context.lineWidth = 2 * symbol.haloSize * this.point
        context.lineJoin = 'round'
        context.strokeText(line, x, top)
      }
      context.fillStyle = css(symbol.color ?? [0, 0, 0, 255])
      context.fillText(line, x, top)
    }
  }
}

/** A request may bring its own symbols, so their pictures have an end. */
function sideOf(pixels: number): number {
  return Math.min(1024, Math.max(1, Math.round(pixels)))
}

/** Dashes and gaps, in widths of the line. */
const dashesOf: Record<string, number[]> = {
  Dash: [4, 3],
  Dot: [1, 2],
  DashDot: [4, 2.5, 1, 2.5],
  DashDotDot: [4, 2.5, 1, 2.5, 1, 2.5],
  LongDash: [8, 3],
  LongDashDot: [8, 3, 1, 3],
  ShortDash: [4, 1.5],
  ShortDot: [1, 1],
  ShortDashDot: [4, 1.5, 1, 1.5],
  ShortDashDotDot: [4, 1.5, 1, 1.5, 1, 1.5],
}

export function css(color: Color): string {
  if (!Array.isArray(color)) throw new ServiceFault(400, 'A colour is a list of numbers.')
  const [red, green, blue, alpha = 255] = color
  return `rgba(${red},${green},${blue},${alpha / 255})`
}
