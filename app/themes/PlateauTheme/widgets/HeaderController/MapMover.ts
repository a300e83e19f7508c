import type { Position } from 'kesto/AppConfig'
import { type Fade, shift } from 'toolkit/fade'
import topic from 'toolkit/topic'

const duration = 250

/**
 * Gives the map another size at its trailing edge or its bottom. What it shows stays in its middle, and glides
 * there: before the map shrinks, or after it has grown, so that no empty ground is seen.
 */
export default class MapMover {
  private wanted?: Position
  private glide?: Fade

  /** Without a map there is nothing to see of it. */
  constructor(private root?: HTMLElement) {}

  move(position: Position): void {
    const { root, wanted } = this
    const map = root?.parentElement
    if (this.glide && wanted?.right === position.right && wanted?.bottom === position.bottom) return
    this.wanted = position
    this.stop()
    const [trailing, bottom] = map ? growthOf(map, position) : [0, 0]
    const [x, y] = [isRTL ? -trailing / 2 : trailing / 2, bottom / 2]
    if (!root || !(trailing || bottom)) publish(position)
    else if (trailing < 0 || bottom < 0) {
      this.play(root, x, y, () => {
        publish(position)
        root.style.translate = ''
      })
    } else {
      publish(position)
      root.style.translate = `${-x}px ${-y}px`
      this.play(root, 0, 0, () => (root.style.translate = ''))
    }
  }

  /** What is under way ends at once. */
  finish(): void {
    this.stop()
    if (this.wanted) publish(this.wanted)
  }

  private play(root: HTMLElement, x: number, y: number, then: () => void): void {
    const glide = shift(root, x, y, duration)
    this.glide = glide
    void glide.finished.then(() => {
      if (this.glide !== glide) return
      this.glide = undefined
      then()
    })
  }

  private stop(): void {
    const { glide, root } = this
    this.glide = undefined
    glide?.cancel()
    if (root) root.style.translate = ''
  }
}

function publish(position: Position): void {
  topic.publish('changeMapPosition', position)
}

/** By how many pixels the map grows at its trailing edge and at its bottom. */
function growthOf(map: HTMLElement, { right, bottom }: Position): [number, number] {
  const now = getComputedStyle(map)
  return [difference(isRTL ? now.left : now.right, right), difference(now.bottom, bottom)]
}

/** Lengths of other kinds than pixels change at once. */
function difference(from: string, to: Position['right']): number {
  return /^[\d.]+(px)?$/.test(String(to)) ? Number.parseFloat(from) - Number.parseFloat(String(to)) || 0 : 0
}
