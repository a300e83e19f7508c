import { type Canvas, createCanvas } from '@napi-rs/canvas'
import type { LayerEntry } from '../catalog/types'
import { drawingInfoOf } from '../maps/chooseLayers'
import { fontText } from '../maps/drawing/fonts'
import { drawSwatch, swatchesOf } from '../maps/swatches'

const row = 22
const font = fontText({ size: 13 })

/** A layer's symbols with their labels, one below the other. */
export default async function legendGraphic(layer: LayerEntry): Promise<Canvas> {
  const info = drawingInfoOf(layer)
  const swatches = swatchesOf(info.renderer).map((swatch) => ({
    ...swatch,
    label: swatch.label || layer.name,
  }))
  const ruler = createCanvas(1, 1).getContext('2d')
  ruler.font = font
  const widest = Math.max(0, ...swatches.map(({ label }) => ruler.measureText(label).width))
  const canvas = createCanvas(Math.ceil(widest) + 36, Math.max(1, swatches.length) * row)
  const context = canvas.getContext('2d')
  context.font = font
  context.textBaseline = 'middle'
  context.fillStyle = '#333'
  for (const [index, { label, symbol }] of swatches.entries()) {
    context.drawImage(await drawSwatch(symbol, info), 2, index * row + 1)
    context.fillText(label, 28, (index + 0.5) * row + 0.5)
  }
  return canvas
}
