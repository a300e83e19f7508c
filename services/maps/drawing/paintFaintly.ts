import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'

/** Faint as a whole: what lies on top of each other within it doesn't show through. */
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
  // The picture itself, since SVG drawings forget how faintly one was laid on them.
  own.globalCompositeOperation = 'destination-in'
  own.fillStyle = `rgba(0,0,0,${opacity})`
  own.fillRect(0, 0, width, height)
  context.drawImage(sheet, 0, 0)
}
