export type SwipeKind = 'vertical' | 'horizontal' | 'scope'

interface Size {
  width: number
  height: number
}

interface Place {
  left: number
  top: number
}

export function kindOf(type: string): SwipeKind {
  return type === 'horizontal' || type === 'scope' ? type : 'vertical'
}

/**
 * The initial position, unless one is given. A bar starts a quarter of the way from the side where its layers are
 * visible, and a lens in the center of the map.
 */
export function firstPlace(
  kind: SwipeKind,
  handle: Size,
  map: Size,
  given: { top?: number | undefined; left?: number | undefined; invertPlacement: boolean },
): Place {
  const start = (room: number, length: number, wished = -1) => {
    if (wished >= 0 && wished <= room) return wished
    if (kind === 'scope') return room / 2 - length / 2
    const quarter = room / 4 - length / 2
    return given.invertPlacement ? room - quarter : quarter
  }
  return {
    left: kind === 'horizontal' ? 0 : start(map.width, handle.width, given.left),
    top: kind === 'vertical' ? 0 : start(map.height, handle.height, given.top),
  }
}

/** The part of the map where the swiped layers are visible. */
export function clipOf(
  kind: SwipeKind,
  handle: Size & Place,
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
