type Stand = Partial<Record<'top' | 'width' | 'height', number>>

const id = 'growth'

/** Animates an element from its former position and size to its current ones. Its layout doesn't wait for that. */
export function growFrom(node: HTMLElement, from: Stand, duration = 160): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const now = { top: node.offsetTop, width: node.offsetWidth, height: node.offsetHeight }
  const frames: PropertyIndexedKeyframes = {}
  for (const [name, length] of Object.entries(from))
    frames[name] = [`${length}px`, `${now[name as keyof Stand]}px`]
  node.animate(frames, { id, duration, easing: 'ease-out' })
}

/** Ends the animation, so that the element can be measured. */
export function settle(node: HTMLElement): void {
  for (const animation of node.getAnimations()) if (animation.id === id) animation.cancel()
}
