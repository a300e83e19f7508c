import text from '../../geometry/generated/northFirst.txt?raw'
import idRanges from '../../geometry/idRanges'

/**
 * Whether a system's first axis points north. Version 1.3 of WMS takes a box in the order of the axes, so these want
 * south and north before west and east. Nearly all geographic systems belong to them.
 */
const isNorthFirst = idRanges(text)
export default isNorthFirst
