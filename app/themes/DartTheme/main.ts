import type { Theme } from 'kesto/overlays'

/** What the framework needs to know about the theme, besides its style sheets, texts, panels, and widgets. */
const theme: Theme = {
  places: { column: { right: 0, top: 0, bottom: 80, relativeTo: 'map' }, bar: null },
}
export default theme
