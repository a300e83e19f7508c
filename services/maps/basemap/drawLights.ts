import { type Canvas, createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { readCities } from '../../database/atlas'
import type { Section } from './drawTile'
import { toWorld } from './geodata'

/** The average number of people per square kilometer of a town. */
const density = 3000
const equatorLength = 40_075

interface Light {
  x: number
  y: number
  /** The radius of the town on the map, as a fraction of the world. */
  radius: number
  strength: number
}

let lights: Light[] | undefined
const glows = new Map<string, Canvas>()

/** Draws each town as a glow of its size. Many small ones together make a region bright. */
export default function drawLights(context: SKRSContext2D, section: Section, color: string) {
  const { level, width, height } = section
  lights ??= readCities().map(({ loc, population }) => {
    const [x, y] = toWorld(...loc.coordinates)
    const stretch = Math.cos((loc.coordinates[1] * Math.PI) / 180)
    const radius = Math.sqrt(Math.max(population, 500) / density / Math.PI) / equatorLength / stretch
    return { x, y, radius, strength: Math.min(1, 0.18 + population / 400_000) }
  })
  const glow = glowOf(color)
  const scale = 256 * 2 ** level
  context.save()
  context.globalCompositeOperation = 'lighter'
  for (const { x, y, radius, strength } of lights) {
    // The glow extends beyond the town. When zoomed out, it is a point that becomes fainter.
    const glowRadius = Math.max(1.1, 2.4 * radius * scale)
    const [left, top] = [x * scale - section.left, y * scale - section.top]
    if (left < -glowRadius || left > width + glowRadius || top < -glowRadius || top > height + glowRadius)
      continue
    context.globalAlpha = strength * Math.min(1, 0.35 + level * 0.13)
    context.drawImage(glow, left - glowRadius, top - glowRadius, 2 * glowRadius, 2 * glowRadius)
  }
  context.restore()
}

function glowOf(color: string): Canvas {
  let glow = glows.get(color)
  if (!glow) {
    glow = createCanvas(64, 64)
    const context = glow.getContext('2d')
    const gradient = context.createRadialGradient(32, 32, 0, 32, 32, 32)
    gradient.addColorStop(0, '#fff6e0')
    gradient.addColorStop(0.25, color)
    gradient.addColorStop(1, `${color}00`)
    context.fillStyle = gradient
    context.fillRect(0, 0, 64, 64)
    glows.set(color, glow)
  }
  return glow
}
