interface Stand {
  top?: number
  height: number
}

const id = 'growth'

/** Shows how an element came to its present place and height, which it has at once. */
export function growFrom(node: HTMLElement, from: Stand): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const { offsetTop, offsetHeight } = node
  const frames: PropertyIndexedKeyframes = { height: [`${from.height}px`, `${offsetHeight}px`] }
  if (from.top !== undefined) frames['top'] = [`${from.top}px`, `${offsetTop}px`]
  node.animate(frames, { id, duration: 160, easing: 'ease-out' })
}

/** Ends the show, so that the element can be measured. */
export function settle(node: HTMLElement): void {
  for (const animation of node.getAnimations()) if (animation.id === id) animation.cancel()
}
