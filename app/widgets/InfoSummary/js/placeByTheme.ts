import type { Position } from 'kesto/AppConfig'

/** Pixels up to which a page is a phone's. */
const narrow = 470

/** Themes that keep the map's whole trailing edge free for the panel, above a bar of their own. */
const columns: Record<string, Position> = {
  BoxTheme: { right: 0, top: 0, bottom: 0, relativeTo: 'map' },
  DartTheme: { right: 0, top: 0, bottom: 80, relativeTo: 'map' },
}

export function isNarrow(): boolean {
  return window.innerWidth <= narrow
}

/** Where the panel stands; null where the theme says it itself. */
export default function placeByTheme(theme = ''): Position | null {
  if (theme === 'LaunchpadTheme') return null
  return columns[theme] ?? { right: 0, bottom: 0, relativeTo: isNarrow() ? 'browser' : 'map' }
}
