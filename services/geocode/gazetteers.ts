import Gazetteer from './Gazetteer'
import lands from './lands'
import type { LocatorName } from './locators'
import sampleTown from './sampleTown'
import { seaMarks } from './sights'
import towns from './towns'

const everyTown = towns()
const addresses = sampleTown()

/** The places that each locator can find. */
const gazetteers: Record<LocatorName, Gazetteer> = {
  World: new Gazetteer([...lands(everyTown), ...everyTown, ...addresses, ...seaMarks()]),
  'Planning/Addresses': new Gazetteer(addresses),
}
export default gazetteers
