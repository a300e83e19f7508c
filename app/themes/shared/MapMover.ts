import type { Position } from 'kesto/AppConfig'
import { type Fade, shift } from 'toolkit/fade'
import topic from 'toolkit/topic'

const duration = 250

const edges = ['left', 'right', 'top', 'bottom'] as const
type Edges = Record<(typeof edges)[number], number>

/**
 * Moves the map's edges. What the map shows glides to the new center before the map shrinks or after it has grown, so
 * that no empty background appears. The room that a shrinking map gives up is free at once.
 */
export default class MapMover {
  private wanted?: Position
  private glide?: Fade

  /** Without the map's element, nothing is animated. */
  constructor(private root?: HTMLElement) {}

  move(position: Position): void {
    const { root, wanted } = this
    const map = root?.parentElement
    if (this.glide && wanted && edges.every((edge) => wanted[edge] === position[edge])) return
    this.wanted = position
    this.stop()
    const { left, right, top, bottom } = map ? shrinkageOf(map, position) : nothing
    const [x, y] = [(left - right) / 2, (top - bottom) / 2]
    if (!root || !map || !(x || y)) publish(position)
    else if (left + right > 0 || top + bottom > 0) {
      map.style.clipPath = `inset(${[top, right, bottom, left].map((size) => `${Math.max(0, size)}px`).join(' ')})`
      this.play(root, x, y, () => publish(position))
    } else {
      publish(position)
      root.style.translate = `${-x}px ${-y}px`
      this.play(root, 0, 0)
    }
  }

  /** Ends an animation in progress at once. */
  finish(): void {
    const isUnderWay = !!this.glide
    this.stop()
    if (this.wanted && isUnderWay) publish(this.wanted)
  }

  private play(root: HTMLElement, x: number, y: number, then?: () => void): void {
    const glide = shift(root, x, y, duration)
    this.glide = glide
    void glide.finished.then(() => {
      if (this.glide !== glide) return
      this.glide = undefined
      then?.()
      this.stop()
    })
  }

  private stop(): void {
    const { glide, root } = this
    this.glide = undefined
    glide?.cancel()
    if (!root) return
    root.style.translate = ''
    if (root.parentElement) root.parentElement.style.clipPath = ''
  }
}

const nothing: Edges = { left: 0, right: 0, top: 0, bottom: 0 }

function publish(position: Position): void {
  topic.publish('changeMapPosition', position)
}

/** How many pixels each edge of the map moves inward. Left and right are those on the page. */
function shrinkageOf(map: HTMLElement, position: Position): Edges {
  const now = getComputedStyle(map)
  const { left, right, ...rest } = position
  const seen: Position = isRTL ? { ...rest, left: right, right: left } : position
  const entries = edges.map((edge) => [
    edge,
    seen[edge] === undefined ? 0 : difference(now[edge], seen[edge]),
  ])
  return Object.fromEntries(entries)
}

/** Only lengths in pixels are animated. Others change at once. */
function difference(from: string, to: Position['right']): number {
  return /^[\d.]+(px)?$/.test(String(to)) ? Number.parseFloat(String(to)) - Number.parseFloat(from) || 0 : 0
}
