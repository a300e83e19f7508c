import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import writeAllPixels from './writeAllPixels'

/** Paints something with an opacity as a whole, so that its parts don't show through each other. */
export default async function paintWithOpacity(
  context: SKRSContext2D,
  { width, height }: { width: number; height: number },
  opacity: number,
  paint: (context: SKRSContext2D) => Promise<void> | void,
): Promise<void> {
  const canvas = createCanvas(width, height)
  const canvasContext = canvas.getContext('2d')
  writeAllPixels(canvasContext)
  canvasContext.save()
  await paint(canvasContext)
  canvasContext.restore()
  // Make the image itself transparent, because SVG drawings lose the opacity with which an image is added.
  canvasContext.globalCompositeOperation = 'destination-in'
  canvasContext.fillStyle = `rgba(0,0,0,${opacity})`
  canvasContext.fillRect(0, 0, width, height)
  context.drawImage(canvas, 0, 0)
}
