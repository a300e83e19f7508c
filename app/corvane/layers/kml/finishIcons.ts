import { fetchImage } from '../images'
import type { KMLPlacemark } from './document'
import type { HotSpot } from './styles'

/** Milliseconds to wait for a document's icons. Icons that load later stay as they are. */
const timeout = 3000
/** The size of most icons in pixels. */
const defaultSize = { width: 64, height: 64 }

/**
 * Completes icons with the help of their images. Colors them, because many documents use one white icon in many colors.
 * Converts hot spots from pixels to fractions, which depend on the image's size.
 */
export default async function finishIcons(placemarks: KMLPlacemark[], signal?: AbortSignal): Promise<void> {
  const timeoutSignal = AbortSignal.timeout(timeout)
  const anySignal = signal ? AbortSignal.any([signal, timeoutSignal]) : timeoutSignal
  const colored = new Map<string, Promise<string>>()
  const sizes = new Map<string, Promise<typeof defaultSize>>()
  await Promise.all(
    placemarks.map(async ({ style }) => {
      const { icon, iconColor } = style
      if (!icon?.href) return
      let { href, hotSpot } = icon
      if (hotSpot?.units.some((unit) => /pixels/i.test(unit ?? ''))) {
        if (!sizes.has(href)) sizes.set(href, fetchImage(href, anySignal))
        hotSpot = toFractions(hotSpot, await sizes.get(href)!.catch(() => defaultSize))
      }
      if (iconColor?.some((part) => part !== 255)) {
        const key = `${iconColor} ${href}`
        if (!colored.has(key)) colored.set(key, colorIcon(href, iconColor, anySignal))
        // A server may not allow its images to be read.
        href = await colored.get(key)!.catch(() => href)
      }
      style.icon = { ...icon, href, hotSpot }
    }),
  )
}

function toFractions({ x, y, units }: HotSpot, { width, height }: typeof defaultSize): HotSpot {
  const toFraction = (value: number, unit: string | null, size: number) =>
    unit === 'pixels' ? value / size : unit === 'insetPixels' ? 1 - value / size : value
  return {
    x: toFraction(x, units[0], width),
    y: toFraction(y, units[1], height),
    units: ['fraction', 'fraction'],
  }
}

async function colorIcon(href: string, color: readonly number[], signal: AbortSignal): Promise<string> {
  const image = await fetchImage(href, signal)
  const canvas = document.createElement('canvas')
  canvas.width = image.width
  canvas.height = image.height
  const context = canvas.getContext('2d')!
  const [red, green, blue, alpha = 255] = color
  context.drawImage(image, 0, 0)
  context.globalCompositeOperation = 'multiply'
  context.fillStyle = `rgb(${red}, ${green}, ${blue})`
  context.fillRect(0, 0, canvas.width, canvas.height)
  // Keep only the icon's own shape.
  context.globalCompositeOperation = 'destination-in'
  context.globalAlpha = alpha / 255
  context.drawImage(image, 0, 0)
  return canvas.toDataURL()
}
