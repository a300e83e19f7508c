import { type Canvas, createCanvas } from '@napi-rs/canvas'
import type { LayerEntry } from '../catalog/types'
import { fontText } from '../maps/drawing/fonts'
import { drawingInfoOf } from '../maps/selectLayers'
import { drawSwatch, swatchesOf } from '../maps/swatches'

const rowHeight = 22
const font = fontText({ size: 13 })

/** A layer's symbols with their labels, one below the other. */
export default async function drawLegendGraphic(layer: LayerEntry): Promise<Canvas> {
  const info = drawingInfoOf(layer)
  const swatches = swatchesOf(info.renderer).map((swatch) => ({
    ...swatch,
    label: swatch.label || layer.name,
  }))
  const measuringContext = createCanvas(1, 1).getContext('2d')
  measuringContext.font = font
  const maxLabelWidth = Math.max(0, ...swatches.map(({ label }) => measuringContext.measureText(label).width))
  const canvas = createCanvas(Math.ceil(maxLabelWidth) + 36, Math.max(1, swatches.length) * rowHeight)
  const context = canvas.getContext('2d')
  context.font = font
  context.textBaseline = 'middle'
  context.fillStyle = '#333'
  for (const [index, { label, symbol }] of swatches.entries()) {
    context.drawImage(await drawSwatch(symbol, info), 2, index * rowHeight + 1)
    context.fillText(label, 28, (index + 0.5) * rowHeight + 0.5)
  }
  return canvas
}
