const directions: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** How far an arrow key moves something that can also be dragged. Shift moves it five times as far. */
export default function getArrowStep(event: KeyboardEvent, pixels: number): { x: number; y: number } | null {
  const direction = directions[event.key]
  if (!direction) return null
  // Keep the key from scrolling or moving anything else.
  event.preventDefault()
  event.stopPropagation()
  const length = event.shiftKey ? 5 * pixels : pixels
  return { x: direction[0] * length, y: direction[1] * length }
}
