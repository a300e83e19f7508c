import { fetchPicture } from '../pictures'
import type { KMLPlacemark } from './document'

/** Milliseconds that a document waits for its icons; later ones keep their own colours. */
const patience = 3000

/** An icon's colour is what white becomes in its picture: many documents colour one white icon in many ways. */
export default async function colorIcons(placemarks: KMLPlacemark[], signal?: AbortSignal): Promise<void> {
  const late = AbortSignal.timeout(patience)
  const stop = signal ? AbortSignal.any([signal, late]) : late
  const colored = new Map<string, Promise<string>>()
  await Promise.all(
    placemarks.map(async ({ style }) => {
      const { icon, iconColor } = style
      if (!icon?.href || !iconColor || iconColor.every((part) => part === 255)) return
      const key = `${iconColor} ${icon.href}`
      if (!colored.has(key)) colored.set(key, inColor(icon.href, iconColor, stop))
      // A server may keep its pictures from being read.
      const href = await colored.get(key)!.catch(() => icon.href)
      style.icon = { ...icon, href }
    }),
  )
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
