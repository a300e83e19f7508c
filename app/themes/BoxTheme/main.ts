import type { Theme } from 'kesto/room'

/** The theme is its style sheets, texts and parts; this is what others have to know of it. */
const theme: Theme = {
  places: { column: { right: 0, top: 0, bottom: 0, paddingBottom: 60, relativeTo: 'map' }, bar: null },
}
export default theme
