import Gazetteer from './Gazetteer'
import type { LocatorName } from './locators'
import sampleTown from './sampleTown'
import { oceanPlaces } from './sights'
import territories from './territories'
import towns from './towns'

const allTowns = towns()
const addresses = sampleTown()

/** The places that each locator can find. */
const gazetteers: Record<LocatorName, Gazetteer> = {
  World: new Gazetteer([...territories(allTowns), ...allTowns, ...addresses, ...oceanPlaces()]),
  'Planning/Addresses': new Gazetteer(addresses),
}
export default gazetteers
