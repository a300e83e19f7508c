import { readSpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import { attributesOf, nameOf, streetAddressOf } from './fields'
import { fromDegrees } from './inDegrees'
import type { Operation } from './Operation'
import type { Box } from './Place'
import { readLocation, readNumber } from './readSearchQuery'

const defaultDistance = 100

/** The address at a point, or if there is none nearby, the town or country that the point is in. */
const reverseGeocode: Operation = async (call) => {
  const { database, geocoder, locator, parameters } = call
  const reference = await readSpatialReference(database, parameters.outsr || '4326', 'outSR')
  const distance = readNumber('distance', parameters.distance) || defaultDistance
  const place = await geocoder.run(locator, 'reverseGeocode', await readLocation(call), distance)
  const at = place && (await fromDegrees(database, reference, [...place.at, ...place.at] as Box))
  if (!at) throw new ServiceFault(404, 'There is no address near this location.')
  const { Country, ...attributes } = attributesOf(
    place,
    100,
    'LongLabel,ShortLabel,Addr_type,Type,PlaceName,City,Region,Postal,Country',
  )
  return {
    address: {
      Match_addr: nameOf(place),
      Address: streetAddressOf(place),
      ...attributes,
      CountryCode: Country,
    },
    location: { x: at[0], y: at[1], spatialReference: reference.json },
  }
}
export default reverseGeocode
