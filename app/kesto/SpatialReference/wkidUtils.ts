import table from './wkid.json'
import { systemsByName } from './wkids'

/** The names of coordinate systems by ID, available without loading anything. */
export default systemsByName(() => table)
