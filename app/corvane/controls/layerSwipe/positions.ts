export type SwipeKind = 'vertical' | 'horizontal' | 'scope'

interface Size {
  width: number
  height: number
}

interface Position {
  left: number
  top: number
}

export function toSwipeKind(type: string): SwipeKind {
  return type === 'horizontal' || type === 'scope' ? type : 'vertical'
}

/**
 * The initial position, unless one is given. A bar starts a quarter of the way from the side where its layers are
 * visible, and a lens in the center of the map.
 */
export function getInitialPosition(
  kind: SwipeKind,
  handle: Size,
  map: Size,
  options: { top?: number | undefined; left?: number | undefined; invertPlacement: boolean },
): Position {
  const getStart = (available: number, length: number, requested = -1) => {
    if (requested >= 0 && requested <= available) return requested
    if (kind === 'scope') return available / 2 - length / 2
    const quarter = available / 4 - length / 2
    return options.invertPlacement ? available - quarter : quarter
  }
  return {
    left: kind === 'horizontal' ? 0 : getStart(map.width, handle.width, options.left),
    top: kind === 'vertical' ? 0 : getStart(map.height, handle.height, options.top),
  }
}

/** The part of the map where the swiped layers are visible. */
export function getClipBox(
  kind: SwipeKind,
  handle: Size & Position,
  map: Size,
  { clip, invertPlacement }: { clip: number; invertPlacement: boolean },
): { x: number; y: number } & Size {
  const { left, top, width, height } = handle
  if (kind === 'scope')
    return { x: left + clip, y: top + clip, width: width - 2 * clip, height: height - 2 * clip }
  const [x, y] = kind === 'vertical' ? [left, 0] : [0, top]
  if (invertPlacement) return { x, y, width: map.width - x, height: map.height - y }
  return kind === 'vertical'
    ? { x: 0, y: 0, width: left, height: map.height }
    : { x: 0, y: 0, width: map.width, height: top }
}
