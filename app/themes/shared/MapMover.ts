import type { Position } from 'kesto/AppConfig'
import { type RunningAnimation, shift } from 'toolkit/fade'
import topic from 'toolkit/topic'

const duration = 250

const edges = ['left', 'right', 'top', 'bottom'] as const
type Edges = Record<(typeof edges)[number], number>

/**
 * Moves the map's edges. The map's content slides to the new center before the map shrinks or after it has grown, so
 * that no empty background appears. When the map shrinks, it is clipped first, so that panels get their room at once.
 */
export default class MapMover {
  private target?: Position
  private animation?: RunningAnimation

  /** Without the map's element, nothing is animated. */
  constructor(private root?: HTMLElement) {}

  move(position: Position): void {
    const { root, target } = this
    const map = root?.parentElement
    if (this.animation && target && edges.every((edge) => target[edge] === position[edge])) return
    this.target = position
    this.stop()
    const { left, right, top, bottom } = map ? measureShrinkage(map, position) : noShrinkage
    const [x, y] = [(left - right) / 2, (top - bottom) / 2]
    if (!root || !map || !(x || y)) publish(position)
    else if (left + right > 0 || top + bottom > 0) {
      map.style.clipPath = `inset(${[top, right, bottom, left].map((size) => `${Math.max(0, size)}px`).join(' ')})`
      this.animate(root, x, y, () => publish(position))
    } else {
      publish(position)
      root.style.translate = `${-x}px ${-y}px`
      this.animate(root, 0, 0)
    }
  }

  /** Ends an animation in progress at once. */
  finish(): void {
    const isMoving = !!this.animation
    this.stop()
    if (this.target && isMoving) publish(this.target)
  }

  private animate(root: HTMLElement, x: number, y: number, onFinish?: () => void): void {
    const animation = shift(root, x, y, duration)
    this.animation = animation
    void animation.finished.then(() => {
      if (this.animation !== animation) return
      this.animation = undefined
      onFinish?.()
      this.stop()
    })
  }

  private stop(): void {
    const { animation, root } = this
    this.animation = undefined
    animation?.cancel()
    if (!root) return
    root.style.translate = ''
    if (root.parentElement) root.parentElement.style.clipPath = ''
  }
}

const noShrinkage: Edges = { left: 0, right: 0, top: 0, bottom: 0 }

function publish(position: Position): void {
  topic.publish('changeMapPosition', position)
}

/** How many pixels each edge of the map moves inward. Left and right are those on the page. */
function measureShrinkage(map: HTMLElement, position: Position): Edges {
  const computed = getComputedStyle(map)
  const { left, right, ...rest } = position
  const physical: Position = isRTL ? { ...rest, left: right, right: left } : position
  const entries = edges.map((edge) => [
    edge,
    physical[edge] === undefined ? 0 : getPixelDifference(computed[edge], physical[edge]),
  ])
  return Object.fromEntries(entries)
}

/** Only lengths in pixels are animated. Others change at once. */
function getPixelDifference(from: string, to: Position['right']): number {
  return /^[\d.]+(px)?$/.test(String(to)) ? Number.parseFloat(String(to)) - Number.parseFloat(from) || 0 : 0
}
