import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'

const size = 16

type Draw = (context: SKRSContext2D, isDark: boolean) => void

const dot =
  (radius: number, color: string, ring = '#ffffff'): Draw =>
  (context, isDark) => {
    context.beginPath()
    context.arc(size / 2, size / 2, radius, 0, 2 * Math.PI)
    context.fillStyle = color
    context.strokeStyle = isDark ? '#1a212a' : ring
    context.lineWidth = 1.2
    context.fill()
    context.stroke()
  }

const icons: Record<string, Draw> = {
  city: dot(2.6, '#8a7f73'),
  capital: (context, isDark) => {
    dot(4.4, '#b0413e')(context, isDark)
    context.beginPath()
    context.arc(size / 2, size / 2, 1.6, 0, 2 * Math.PI)
    context.fillStyle = '#ffffff'
    context.fill()
  },
  park: dot(4, '#5f9e4a'),
  food: dot(4, '#d9822b'),
  health: dot(4, '#c8403f'),
  culture: dot(4, '#7d5ba6'),
  place: dot(4, '#4a7fb5'),
}

const names = Object.keys(icons)

/** The icons ("sprite.png") or their positions ("sprite.json"). "-dark" is for dark maps, "@2x" for HiDPI screens. */
export default function sprite(file: string): object | Buffer | undefined {
  const [, darkSuffix, scaleSuffix, format] = /^sprite(-dark)?(@2x)?\.(json|png)$/.exec(file) ?? []
  if (!format) return
  const pixelRatio = scaleSuffix ? 2 : 1
  const side = size * pixelRatio
  if (format === 'json')
    return Object.fromEntries(
      names.map((name, index) => [name, { x: index * side, y: 0, width: side, height: side, pixelRatio }]),
    )
  const canvas = createCanvas(side * names.length, side)
  const context = canvas.getContext('2d')
  for (const [index, name] of names.entries()) {
    context.setTransform(pixelRatio, 0, 0, pixelRatio, index * side, 0)
    icons[name](context, !!darkSuffix)
  }
  return canvas.toBuffer('image/png')
}

export function iconOf(type = ''): string {
  if (type === 'Park') return 'park'
  if (/Restaurant|Coffee/.test(type)) return 'food'
  if (/Hospital|Pharmacy/.test(type)) return 'health'
  return /Museum|Library|School/.test(type) ? 'culture' : 'place'
}
