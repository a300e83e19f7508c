import type { Theme } from 'kesto/room'

/** The theme is its style sheets, texts and parts; this is what others have to know of it. */
const theme: Theme = {
  places: { column: null, bar: null },
}
export default theme
