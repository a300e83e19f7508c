/** A running animation. */
export interface RunningAnimation {
  /** True at the end, or false if the animation was canceled. */
  finished: Promise<boolean>
  /** Stops the animation where it is. */
  cancel(): void
}

/** Fades in from invisible, or from where a canceled fade stopped, to the element's own opacity. */
export function fadeIn(node: HTMLElement, duration: number): RunningAnimation {
  const from = node.style.opacity || '0'
  node.style.opacity = ''
  return play(node, { opacity: [from, getComputedStyle(node).opacity] }, duration)
}

/** Fades out from the current opacity. The element still takes up space; the caller has to hide it. */
export function fadeOut(node: HTMLElement, duration: number): RunningAnimation {
  const from = getComputedStyle(node).opacity
  node.style.opacity = '0'
  return play(node, { opacity: [from, '0'] }, duration)
}

/** Moves edges of a positioned element from where they are to the given positions in pixels. */
export function slide(
  node: HTMLElement,
  edges: Partial<Record<'left' | 'top' | 'right' | 'bottom', number>>,
  duration: number,
): RunningAnimation {
  const computed = getComputedStyle(node)
  const frames: Record<string, string[]> = {}
  for (const [edge, to] of Object.entries(edges)) frames[edge] = [computed.getPropertyValue(edge), `${to}px`]
  for (const [edge, [, to]] of Object.entries(frames)) node.style.setProperty(edge, to!)
  return play(node, frames, duration)
}

/** Shows an element this many pixels away from its position. This doesn't cause a new layout of the page. */
export function shift(node: HTMLElement, x: number, y: number, duration: number): RunningAnimation {
  const from = getComputedStyle(node).translate
  node.style.translate = `${x}px ${y}px`
  return play(node, { translate: [from, node.style.translate] }, duration)
}

/** The element already has its final styles. The animation only shows the transition. */
function play(node: HTMLElement, frames: Record<string, string[]>, duration: number): RunningAnimation {
  if (duration <= 0 || matchMedia('(prefers-reduced-motion: reduce)').matches)
    return { finished: Promise.resolve(true), cancel() {} }

  const animation = node.animate(frames, { duration, easing: 'ease-in-out' })
  const { promise, resolve } = withResolver()
  const end = (isComplete: boolean) => {
    clearTimeout(timer)
    animation.cancel()
    resolve(isComplete)
  }
  // Browsers pause animations in hidden pages, but callers that wait for the end have to go on.
  const timer = setTimeout(end, duration, true)
  return {
    finished: promise,
    cancel() {
      if (animation.playState === 'idle') return
      const computed = getComputedStyle(node)
      const currentStyles = Object.keys(frames).map(
        (name) => [name, computed.getPropertyValue(name)] as const,
      )
      for (const [name, value] of currentStyles) node.style.setProperty(name, value)
      end(false)
    },
  }
}

function withResolver() {
  let resolve!: (isComplete: boolean) => void
  const promise = new Promise<boolean>((done) => (resolve = done))
  return { promise, resolve }
}
