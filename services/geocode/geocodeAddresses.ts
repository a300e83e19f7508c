import { readSpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import addressText from './addressText'
import { attributesOf, nameOf } from './fields'
import { fromDegrees } from './inDegrees'
import type { GeocodeCall, Operation } from './Operation'
import type { Box } from './Place'
import readCoordinates from './readCoordinates'
import readSearchQuery from './readSearchQuery'

export const maxAddresses = 1000

/** The best match for each address, in the order of the request. */
const geocodeAddresses: Operation = async (call) => {
  const { database, geocoder, locator, parameters } = call
  const reference = await readSpatialReference(database, parameters.outsr || '4326', 'outSR')
  const query = await readSearchQuery(call, 1)
  const locations: object[] = []
  // One after the other, so that other users' searches get their turn in between.
  for (const { id, text } of readAddresses(parameters.addresses)) {
    if (call.isGone()) break
    const point = readCoordinates(text)
    const [best] = point
      ? [{ place: point, score: 100 }]
      : await geocoder.run(locator, 'search', { ...query, text })
    const at = best && (await fromDegrees(database, reference, [...best.place.at, ...best.place.at] as Box))
    const [place, score] = at ? [best.place, best.score] : [undefined, 0]
    locations.push({
      address: place ? nameOf(place) : '',
      location: at ? { x: at[0], y: at[1] } : { x: 'NaN', y: 'NaN' },
      score,
      attributes: {
        ResultID: id,
        Status: place ? 'M' : 'U',
        ...(place && attributesOf(place, score, parameters.outfields || '*')),
      },
    })
  }
  return { spatialReference: reference.json, locations }
}
export default geocodeAddresses

function readAddresses(text = ''): { id: unknown; text: string }[] {
  const records = parse(text)
  if (!Array.isArray(records))
    throw new ServiceFault(400, 'The parameter "addresses" isn’t a list of records.')
  if (records.length > maxAddresses)
    throw new ServiceFault(400, `The parameter "addresses" can have up to ${maxAddresses} records.`)
  return records.map((record: { attributes?: Record<string, unknown> } | null, index) => {
    const values: GeocodeCall['parameters'] = {}
    for (const [name, value] of Object.entries(record?.attributes ?? {}))
      values[name.toLowerCase()] = value == null ? undefined : String(value)
    return { id: values.objectid ? Number(values.objectid) : index, text: addressText(values) ?? '' }
  })
}

function parse(text: string): unknown {
  try {
    return (JSON.parse(text) as { records?: unknown } | null)?.records
  } catch {
    return
  }
}
