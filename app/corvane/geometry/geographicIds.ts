import text from './generated/geographic.txt?raw'
import idRanges from './idRanges'

/** Whether the coordinates of the system with this ID are longitudes and latitudes. */
export const isGeographicId = idRanges(text)
