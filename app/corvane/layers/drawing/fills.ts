import { hatches, hatchSide } from 'rules/drawing/forms'
import type PictureFillSymbol from '../../symbols/PictureFillSymbol'
import type SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import { getSymbolImage } from './symbolImages'

/** A solid color, or a repeating tile. */
export type Fill = string | Tile

export interface Tile {
  /** All in pixels; `x` and `y` are the tile's offset. */
  width: number
  height: number
  x: number
  y: number
  /** Colored lines, or an image. */
  hatch?: { path: string; color: string }
  imageSource?: { url: string; whenReady: () => void }
  /** The finished tile, and the pixel ratio that it was drawn for. */
  rendered?: { canvas: HTMLCanvasElement; ratio: number }
}

export function fillOf(symbol: SimpleFillSymbol): Fill | null {
  const { color, style } = symbol
  if (!color || style === 'none') return null
  const hatch = hatches[style]
  if (!hatch) return color.toCss(true)
  return { width: hatchSide, height: hatchSide, x: 0, y: 0, hatch: { path: hatch, color: color.toCss(true) } }
}

export function pictureFillOf(symbol: PictureFillSymbol, whenReady: () => void): Fill {
  const { url, width, height, xscale, yscale, xoffset, yoffset } = symbol
  return {
    width: Math.max(1, width * xscale),
    height: Math.max(1, height * yscale),
    x: xoffset,
    y: -yoffset,
    imageSource: { url, whenReady },
  }
}

/**
 * Sets the fill. Tiles are aligned with `origin`, so that they stay in place when the map moves. Returns false while a
 * tile's image is loading.
 */
export function applyFill(
  context: CanvasRenderingContext2D,
  fill: Fill,
  ratio: number,
  origin: { x: number; y: number },
): boolean {
  if (typeof fill === 'string') {
    context.fillStyle = fill
    return true
  }
  const canvas = renderTile(fill, ratio)
  const pattern = canvas && context.createPattern(canvas, 'repeat')
  if (!pattern) return false
  const snap = (offset: number, length: number) => Math.round((offset % length) * ratio) / ratio
  pattern.setTransform(
    new DOMMatrix()
      .translate(snap(origin.x + fill.x, fill.width), snap(origin.y + fill.y, fill.height))
      .scale(fill.width / canvas.width, fill.height / canvas.height),
  )
  context.fillStyle = pattern
  return true
}

function renderTile(tile: Tile, ratio: number): HTMLCanvasElement | null {
  if (tile.rendered?.ratio === ratio) return tile.rendered.canvas
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(tile.width * ratio))
  canvas.height = Math.max(1, Math.round(tile.height * ratio))
  const context = canvas.getContext('2d')!
  context.scale(canvas.width / tile.width, canvas.height / tile.height)
  if (!paintTile(context, tile)) return null
  tile.rendered = { canvas, ratio }
  return canvas
}

/** Returns false while the image is loading. */
function paintTile(context: CanvasRenderingContext2D, { width, height, hatch, imageSource }: Tile): boolean {
  if (hatch) {
    context.strokeStyle = hatch.color
    context.stroke(new Path2D(hatch.path))
  }
  if (!imageSource) return true
  const image = getSymbolImage(imageSource.url, imageSource.whenReady)
  if (image) context.drawImage(image, 0, 0, width, height)
  return !!image
}
