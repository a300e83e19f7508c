import { fetchPicture } from '../pictures'
import type { KMLPlacemark } from './document'
import type { HotSpot } from './styles'

/** Milliseconds that a document waits for its icons; later ones stay as they are. */
const patience = 3000
/** Pixels of the sides that most icons have. */
const usual = { width: 64, height: 64 }

/**
 * What only an icon's picture tells. Its colour is what white becomes in it: many documents colour one white icon in many
 * ways. And of its size it depends where a place is that is told in pixels.
 */
export default async function finishIcons(placemarks: KMLPlacemark[], signal?: AbortSignal): Promise<void> {
  const late = AbortSignal.timeout(patience)
  const stop = signal ? AbortSignal.any([signal, late]) : late
  const colored = new Map<string, Promise<string>>()
  const sizes = new Map<string, Promise<typeof usual>>()
  await Promise.all(
    placemarks.map(async ({ style }) => {
      const { icon, iconColor } = style
      if (!icon?.href) return
      let { href, hotSpot } = icon
      if (hotSpot?.units.some((unit) => /pixels/i.test(unit ?? ''))) {
        if (!sizes.has(href)) sizes.set(href, fetchPicture(href, stop))
        hotSpot = inParts(hotSpot, await sizes.get(href)!.catch(() => usual))
      }
      if (iconColor?.some((part) => part !== 255)) {
        const key = `${iconColor} ${href}`
        if (!colored.has(key)) colored.set(key, inColor(href, iconColor, stop))
        // A server may keep its pictures from being read.
        href = await colored.get(key)!.catch(() => href)
      }
      style.icon = { ...icon, href, hotSpot }
    }),
  )
}

function inParts({ x, y, units }: HotSpot, { width, height }: typeof usual): HotSpot {
  const part = (value: number, unit: string | null, size: number) =>
    unit === 'pixels' ? value / size : unit === 'insetPixels' ? 1 - value / size : value
  return { x: part(x, units[0], width), y: part(y, units[1], height), units: ['fraction', 'fraction'] }
}

async function inColor(href: string, color: readonly number[], signal: AbortSignal): Promise<string> {
  const picture = await fetchPicture(href, signal)
  const canvas = document.createElement('canvas')
  canvas.width = picture.width
  canvas.height = picture.height
  const context = canvas.getContext('2d')!
  const [red, green, blue, alpha = 255] = color
  context.drawImage(picture, 0, 0)
  context.globalCompositeOperation = 'multiply'
  context.fillStyle = `rgb(${red}, ${green}, ${blue})`
  context.fillRect(0, 0, canvas.width, canvas.height)
  // Only the icon's own shape stays.
  context.globalCompositeOperation = 'destination-in'
  context.globalAlpha = alpha / 255
  context.drawImage(picture, 0, 0)
  return canvas.toDataURL()
}
