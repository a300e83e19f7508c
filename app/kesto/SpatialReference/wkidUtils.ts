import table from './wkid.json'
import { systemsByName } from './wkids'

/** The names of coordinate systems by their ids, at hand at once. */
export default systemsByName(() => table)
