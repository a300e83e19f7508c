import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'

/** Paints something with an opacity as a whole, so that its parts don't show through each other. */
export default async function paintFaintly(
  context: SKRSContext2D,
  { width, height }: { width: number; height: number },
  opacity: number,
  paint: (context: SKRSContext2D) => Promise<void> | void,
): Promise<void> {
  const sheet = createCanvas(width, height)
  const own = sheet.getContext('2d')
  own.save()
  await paint(own)
  own.restore()
  // Make the image itself transparent, because SVG drawings lose the opacity with which an image is added.
  own.globalCompositeOperation = 'destination-in'
  own.fillStyle = `rgba(0,0,0,${opacity})`
  own.fillRect(0, 0, width, height)
  context.drawImage(sheet, 0, 0)
}
