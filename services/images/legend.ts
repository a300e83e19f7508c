import { createCanvas } from '@napi-rs/canvas'
import { type Color, colorAt, type LegendInfo } from './functions/RasterFunction'

const size = 20

interface Swatch {
  label: string
  paint: string | Color[]
}

/** The legend of a raster: colors and labels that explain how it is drawn. */
export default async function legend(layerName: string, legendInfo: LegendInfo) {
  const entries = swatchesOf(legendInfo).map(async ({ label, paint }) => {
    const canvas = createCanvas(size, size)
    const context = canvas.getContext('2d')
    if (typeof paint === 'string') context.fillStyle = paint
    else {
      const ramp = context.createLinearGradient(0, 0, 0, size)
      for (const [index, color] of paint.entries())
        ramp.addColorStop(index / (paint.length - 1), toCss(color))
      context.fillStyle = ramp
    }
    context.fillRect(0, 0, size, size)
    const imageData = (await canvas.encode('png')).toString('base64')
    return { label, url: '', imageData, contentType: 'image/png', width: size, height: size }
  })
  const legendType = { ramp: 'Stretched', bands: 'RGB Composite', classes: 'Unique Values' }[legendInfo.kind]
  const layer = { layerId: 0, layerName, layerType: 'Raster Layer', legendType, minScale: 0, maxScale: 0 }
  return { layers: [{ ...layer, legend: await Promise.all(entries) }] }
}

function swatchesOf(legendInfo: LegendInfo): Swatch[] {
  if (legendInfo.kind === 'classes')
    return legendInfo.entries.map(({ label, color, alpha }) => ({ label, paint: toCss(color, alpha) }))
  if (legendInfo.kind === 'bands')
    return legendInfo.names.map((name, index) => {
      const channel = ['Red', 'Green', 'Blue'][index]
      return {
        label: name === channel ? name : `${channel}: ${name}`,
        paint: ['#d33', '#3a3', '#36c'][index],
      }
    })
  return rampSwatches(legendInfo)
}

/** Swatches from the largest value down to the smallest, which together form a continuous ramp. */
function rampSwatches({ colors, min, max }: Extract<LegendInfo, { kind: 'ramp' }>): Swatch[] {
  const parts = 5
  const decimals = Math.max(0, 2 - Math.floor(Math.log10(max - min || 1)))
  const textOf = (fraction: number) =>
    (min + (max - min) * fraction).toLocaleString('en-US', { maximumFractionDigits: Math.min(6, decimals) })
  return Array.from({ length: parts }, (_, index) => {
    const [from, to] = [1 - index / parts, 1 - (index + 1) / parts]
    const center = 1 - index / (parts - 1)
    return {
      label: textOf(center),
      paint: [from, (from + to) / 2, to].map((fraction) => colorAt(colors, fraction)),
    }
  })
}

const toCss = (color: Color, alpha = 1) => `rgba(${color.map(Math.round).join(', ')}, ${alpha})`
