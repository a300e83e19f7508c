import text from './generated/geographic.txt?raw'
import idRanges from './idRanges'

/** Whether the system of this id has longitudes and latitudes for coordinates. */
export const isGeographicId = idRanges(text)
