import type { Frame } from './Frame'

/** A canvas of a layer, with the frame that was drawn on it last; it is as large as what is drawn there. */
export default class Sheet {
  readonly canvas = document.createElement('canvas')
  drawn: Frame | null = null
  #part: Frame | null = null
  #context = this.canvas.getContext('2d')!

  constructor(parent: HTMLElement) {
    this.canvas.style.cssText =
      'position: absolute; left: 0; top: 0; transform-origin: 0 0; pointer-events: none'
    parent.append(this.canvas)
  }

  /** Clears the canvas for the part of a frame in which something lies, and has `paint` draw it. */
  draw(frame: Frame, part: Frame, paint: (context: CanvasRenderingContext2D) => void): void {
    const { canvas } = this
    const [width, height] = [Math.round(part.width * part.ratio), Math.round(part.height * part.ratio)]
    this.#context.setTransform(1, 0, 0, 1, 0, 0)
    // Setting a size clears it, too.
    if (canvas.width !== width || canvas.height !== height) {
      canvas.width = width
      canvas.height = height
      canvas.style.width = `${width / frame.ratio}px`
      canvas.style.height = `${height / frame.ratio}px`
    } else this.#context.clearRect(0, 0, width, height)
    paint(this.#context)
    this.drawn = frame
    this.#part = part
  }

  /** Gives the canvas's memory back until it is drawn on again. */
  release(): void {
    if (!this.drawn) return
    this.canvas.width = this.canvas.height = 0
    this.drawn = this.#part = null
  }

  /** Moves the finished picture to where it belongs in another frame. */
  place(frame: Frame): void {
    const part = this.#part
    if (!part) return
    const scale = part.resolution / frame.resolution
    const x = frame.width / 2 + (part.x - frame.x) / frame.resolution - (part.width / 2) * scale
    const y = frame.height / 2 - (part.y - frame.y) / frame.resolution - (part.height / 2) * scale
    const isThere = scale === 1 && Math.abs(x) < 1e-3 && Math.abs(y) < 1e-3
    this.canvas.style.transform = isThere ? '' : `matrix(${scale}, 0, 0, ${scale}, ${x}, ${y})`
  }

  /** Whether the picture still fills a frame. */
  covers(frame: Frame): boolean {
    const { drawn } = this
    if (!drawn) return false
    const x = (drawn.width * drawn.resolution - frame.width * frame.resolution) / 2
    const y = (drawn.height * drawn.resolution - frame.height * frame.resolution) / 2
    return Math.abs(drawn.x - frame.x) <= x && Math.abs(drawn.y - frame.y) <= y
  }
}
