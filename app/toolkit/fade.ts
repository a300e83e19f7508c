/** A movement on its way. */
export interface Fade {
  /** True at its end, false when it was cancelled before. */
  finished: Promise<boolean>
  /** Stops it where it stands. */
  cancel(): void
}

/** From nothing, or from where a cancelled fade left the element, to its own opacity. */
export function fadeIn(node: HTMLElement, duration: number): Fade {
  const from = node.style.opacity || '0'
  node.style.opacity = ''
  return play(node, { opacity: [from, getComputedStyle(node).opacity] }, duration)
}

/** From the opacity that it has to nothing. The element keeps its place; hiding it is the caller's. */
export function fadeOut(node: HTMLElement, duration: number): Fade {
  const from = getComputedStyle(node).opacity
  node.style.opacity = '0'
  return play(node, { opacity: [from, '0'] }, duration)
}

/** Moves the named edges of a positioned element from where they are to the given numbers of pixels. */
export function slide(
  node: HTMLElement,
  edges: Partial<Record<'left' | 'top' | 'right' | 'bottom', number>>,
  duration: number,
): Fade {
  const used = getComputedStyle(node)
  const frames: Record<string, string[]> = {}
  for (const [edge, to] of Object.entries(edges)) frames[edge] = [used.getPropertyValue(edge), `${to}px`]
  for (const [edge, [, to]] of Object.entries(frames)) node.style.setProperty(edge, to!)
  return play(node, frames, duration)
}

/** Draws an element so many pixels beside its place; the page isn't laid out anew on the way. */
export function shift(node: HTMLElement, x: number, y: number, duration: number): Fade {
  const from = getComputedStyle(node).translate
  node.style.translate = `${x}px ${y}px`
  return play(node, { translate: [from, node.style.translate] }, duration)
}

/** The element already has the styles of the end; the animation shows the road there. */
function play(node: HTMLElement, frames: Record<string, string[]>, duration: number): Fade {
  if (duration <= 0 || matchMedia('(prefers-reduced-motion: reduce)').matches)
    return { finished: Promise.resolve(true), cancel() {} }

  const animation = node.animate(frames, { duration, easing: 'ease-in-out' })
  const { promise, resolve } = withResolver()
  const end = (isWhole: boolean) => {
    clearTimeout(timer)
    animation.cancel()
    resolve(isWhole)
  }
  // Animations stand still in a page that nobody sees; whoever waits for the end must not.
  const timer = setTimeout(end, duration, true)
  return {
    finished: promise,
    cancel() {
      if (animation.playState === 'idle') return
      const used = getComputedStyle(node)
      const now = Object.keys(frames).map((name) => [name, used.getPropertyValue(name)] as const)
      for (const [name, value] of now) node.style.setProperty(name, value)
      end(false)
    },
  }
}

function withResolver() {
  let resolve!: (isWhole: boolean) => void
  const promise = new Promise<boolean>((done) => (resolve = done))
  return { promise, resolve }
}
