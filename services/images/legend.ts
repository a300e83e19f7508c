import { createCanvas } from '@napi-rs/canvas'
import { type Colour, colourAt, type Look } from './functions/RasterFunction'

const size = 20

interface Swatch {
  label: string
  paint: string | Colour[]
}

/** The legend of a raster: colors and labels that explain how it is drawn. */
export default async function legend(layerName: string, look: Look) {
  const entries = swatchesOf(look).map(async ({ label, paint }) => {
    const canvas = createCanvas(size, size)
    const context = canvas.getContext('2d')
    if (typeof paint === 'string') context.fillStyle = paint
    else {
      const ramp = context.createLinearGradient(0, 0, 0, size)
      for (const [index, colour] of paint.entries())
        ramp.addColorStop(index / (paint.length - 1), css(colour))
      context.fillStyle = ramp
    }
    context.fillRect(0, 0, size, size)
    const imageData = (await canvas.encode('png')).toString('base64')
    return { label, url: '', imageData, contentType: 'image/png', width: size, height: size }
  })
  const legendType = { ramp: 'Stretched', bands: 'RGB Composite', classes: 'Unique Values' }[look.kind]
  const layer = { layerId: 0, layerName, layerType: 'Raster Layer', legendType, minScale: 0, maxScale: 0 }
  return { layers: [{ ...layer, legend: await Promise.all(entries) }] }
}

function swatchesOf(look: Look): Swatch[] {
  if (look.kind === 'classes')
    return look.entries.map(({ label, colour, alpha }) => ({ label, paint: css(colour, alpha) }))
  if (look.kind === 'bands')
    return look.names.map((name, index) => {
      const channel = ['Red', 'Green', 'Blue'][index]
      return {
        label: name === channel ? name : `${channel}: ${name}`,
        paint: ['#d33', '#3a3', '#36c'][index],
      }
    })
  return partsOf(look)
}

/** Swatches from the largest value down to the smallest, which together form a continuous ramp. */
function partsOf({ colours, least, most }: Extract<Look, { kind: 'ramp' }>): Swatch[] {
  const parts = 5
  const places = Math.max(0, 2 - Math.floor(Math.log10(most - least || 1)))
  const textOf = (part: number) =>
    (least + (most - least) * part).toLocaleString('en-US', { maximumFractionDigits: Math.min(6, places) })
  return Array.from({ length: parts }, (_, index) => {
    const [from, to] = [1 - index / parts, 1 - (index + 1) / parts]
    const middle = 1 - index / (parts - 1)
    return {
      label: textOf(middle),
      paint: [from, (from + to) / 2, to].map((part) => colourAt(colours, part)),
    }
  })
}

const css = (colour: Colour, alpha = 1) => `rgba(${colour.map(Math.round).join(', ')}, ${alpha})`
