import type { ColorMath, Visuals } from './variables'

/** The sizes of symbols that don't specify any, in points. */
export const defaultSizes = { marker: 9, picture: 9, line: 1, text: 10 }

/** The names of symbol types, both in services and on the page. */
const kinds = {
  marker: /SMS$|^simplemarker/,
  picture: /PMS$|^picturemarker/,
  line: /[SC]LS$|line/,
  area: /[SP]FS$|fill/,
  text: /TS$|^text/,
}

interface SymbolProperties<C> {
  type: string
  color?: C | null
  size?: number
  width?: number
  height?: number
  /** Degrees clockwise, both on the screen and in print. */
  angle?: number
  outline?: { width?: number } | null
  font?: { size?: number }
}

/** A copy of a symbol with the visuals of a feature. Color and opacity don't affect its outline. */
export function withVisuals<S extends { type: string }, C>(
  symbol: S,
  { color, size, opacity, rotation, outlineWidth }: Visuals<C>,
  { withOpacity }: ColorMath<C>,
): S {
  const copy = copyOf(symbol) as S & SymbolProperties<C>
  const isKind = (kind: keyof typeof kinds) => kinds[kind].test(symbol.type)
  if (color) copy.color = color
  if (opacity != null && copy.color) copy.color = withOpacity(copy.color, opacity)
  if (rotation != null && !isKind('line') && !isKind('area')) copy.angle = (copy.angle ?? 0) + rotation
  // An area has no size of its own, so the size is that of its outline.
  const lineWidth = outlineWidth ?? (isKind('area') ? size : undefined)
  if (lineWidth != null && copy.outline)
    copy.outline = Object.assign(copyOf(copy.outline), { width: lineWidth })
  if (size == null) return copy
  if (isKind('marker')) copy.size = size
  else if (isKind('line')) copy.width = size
  else if (isKind('text')) copy.font = Object.assign(copyOf(copy.font ?? {}), { size })
  else if (isKind('picture')) {
    const { width = defaultSizes.picture, height = width } = copy
    copy.width = (width / (height || 1)) * size
    copy.height = size
  }
  return copy
}

function copyOf<T extends object>(value: T): T {
  return Object.assign(Object.create(Object.getPrototypeOf(value)), value)
}
