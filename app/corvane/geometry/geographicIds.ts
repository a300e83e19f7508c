import createIdTest from './createIdTest'
import text from './generated/geographic.txt?raw'

/** Whether the coordinates of the system with this ID are longitudes and latitudes. */
export const isGeographicId = createIdTest(text)
