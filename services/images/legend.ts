import { createCanvas } from '@napi-rs/canvas'
import { classes } from './colours'

/** A swatch for each class of values. */
export default async function legend(layerName: string) {
  const size = 20
  const entries = classes.slice(1).map(async ([from, [red, green, blue, alpha]]) => {
    const canvas = createCanvas(size, size)
    const context = canvas.getContext('2d')
    context.fillStyle = `rgba(${red}, ${green}, ${blue}, ${alpha / 255})`
    context.fillRect(0, 0, size, size)
    const imageData = (await canvas.encode('png')).toString('base64')
    const label = from.toLocaleString('en-US')
    return { label, url: '', imageData, contentType: 'image/png', width: size, height: size }
  })
  const layerType = 'Raster Layer'
  return {
    layers: [
      { layerId: 0, layerName, layerType, minScale: 0, maxScale: 0, legend: await Promise.all(entries) },
    ],
  }
}
