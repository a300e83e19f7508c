type Box = Partial<Record<'top' | 'width' | 'height', number>>

const id = 'growth'

/** Animates an element from its former position and size to its current ones. Its layout doesn't wait for that. */
export function animateFrom(node: HTMLElement, from: Box, duration = 160): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const current = { top: node.offsetTop, width: node.offsetWidth, height: node.offsetHeight }
  const frames: PropertyIndexedKeyframes = {}
  for (const [name, length] of Object.entries(from))
    frames[name] = [`${length}px`, `${current[name as keyof Box]}px`]
  node.animate(frames, { id, duration, easing: 'ease-out' })
}

/** Ends the animation, so that the element can be measured. */
export function endAnimation(node: HTMLElement): void {
  for (const animation of node.getAnimations()) if (animation.id === id) animation.cancel()
}
