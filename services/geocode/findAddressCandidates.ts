import { readSpatialReference, type SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import addressText from './addressText'
import { attributesOf, nameOf } from './fields'
import type { SearchResult } from './Gazetteer'
import { fromDegrees } from './inDegrees'
import type { GeocodeCall, Operation } from './Operation'
import type { Box } from './Place'
import readCoordinates from './readCoordinates'
import readSearchQuery, { readMaxResults } from './readSearchQuery'

/** The places that match a text or an address, best match first. */
const findAddressCandidates: Operation = async (call) => {
  const { database, parameters } = call
  const reference = await readSpatialReference(database, parameters.outsr || '4326', 'outSR')
  const matches = await findPlaces(call)
  const candidates = await Promise.all(matches.map((match) => candidateOf(call, reference, match)))
  return { spatialReference: reference.json, candidates: candidates.filter(Boolean) }
}
export default findAddressCandidates

async function findPlaces(call: GeocodeCall): Promise<Pick<SearchResult, 'place' | 'score'>[]> {
  const { geocoder, locator, parameters } = call
  const text = addressText(parameters)
  const query = await readSearchQuery(call, readMaxResults('maxLocations', parameters.maxlocations, 20))
  const selected = parameters.magickey && (await geocoder.run(locator, 'placeOf', parameters.magickey))
  if (selected) return [{ place: selected, score: 100 }]
  if (text === undefined) throw new ServiceFault(400, 'The request has no address: "SingleLine" is missing.')
  const point = readCoordinates(text)
  if (point) return [{ place: point, score: 100 }]
  // For an incomplete text such as "City Ha", the first suggestion comes first, even if other places match exactly.
  const [[suggestion], matches] = await Promise.all([
    geocoder.run(locator, 'search', { ...query, text, isUnfinished: true }),
    geocoder.run(locator, 'search', { ...query, text }),
  ])
  if (!suggestion) return matches
  const rest = matches.filter(({ key }) => key !== suggestion.key)
  const score = Math.max(suggestion.score, matches[0]?.score ?? 0)
  return [{ ...suggestion, score }, ...rest].slice(0, query.maxResults)
}

async function candidateOf(
  { database, parameters }: GeocodeCall,
  reference: SpatialReference,
  { place, score }: Pick<SearchResult, 'place' | 'score'>,
) {
  const at = await fromDegrees(database, reference, [...place.at, ...place.at] as Box)
  const box = await fromDegrees(database, reference, place.box)
  if (!at || !box) return
  const [xmin, ymin, xmax, ymax] = box
  return {
    address: nameOf(place),
    location: { x: at[0], y: at[1] },
    score,
    attributes: attributesOf(place, score, parameters.outfields),
    extent: { xmin, ymin, xmax, ymax },
  }
}
