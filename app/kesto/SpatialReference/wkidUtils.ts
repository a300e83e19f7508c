import table from './wkid.json'
import { createWkidUtils } from './wkids'

/** The names of coordinate systems by ID, available without loading anything. */
export default createWkidUtils(() => table)
