import createIdTest from '../../geometry/createIdTest'
import text from '../../geometry/generated/northFirst.txt?raw'

/**
 * Whether the first axis of a coordinate system points north, as in nearly all geographic systems. WMS 1.3 expects the
 * coordinates of an extent in the order of the axes, so in these systems, y comes before x.
 */
const isNorthFirst = createIdTest(text)
export default isNorthFirst
