import type { Theme } from 'kesto/overlays'

/** What the framework needs to know about the theme, besides its style sheets, texts, panels, and widgets. */
const theme: Theme = {
  places: { column: null, bar: null },
}
export default theme
