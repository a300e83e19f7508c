import { type Reference, readReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import addressText from './addressText'
import { attributesOf, nameOf } from './fields'
import type { Found } from './Gazetteer'
import { fromDegrees } from './inDegrees'
import type { GeocodeCall, Operation } from './Operation'
import type { Box } from './Place'
import readCoordinates from './readCoordinates'
import readQuestion, { readMost } from './readQuestion'

/** The places that match a text or an address, best match first. */
const findAddressCandidates: Operation = async (call) => {
  const { database, parameters } = call
  const reference = await readReference(database, parameters.outsr || '4326', 'outSR')
  const found = await findPlaces(call)
  const candidates = await Promise.all(found.map((one) => candidateOf(call, reference, one)))
  return { spatialReference: reference.json, candidates: candidates.filter(Boolean) }
}
export default findAddressCandidates

async function findPlaces(call: GeocodeCall): Promise<Pick<Found, 'place' | 'score'>[]> {
  const { geocoder, locator, parameters } = call
  const text = addressText(parameters)
  const question = await readQuestion(call, readMost('maxLocations', parameters.maxlocations, 20))
  const picked = parameters.magickey && (await geocoder.ask(locator, 'placeOf', parameters.magickey))
  if (picked) return [{ place: picked, score: 100 }]
  if (text === undefined) throw new ServiceFault(400, 'The request has no address: "SingleLine" is missing.')
  const point = readCoordinates(text)
  if (point) return [{ place: point, score: 100 }]
  // For an incomplete text such as "City Ha", the first suggestion comes first, even if other places match exactly.
  const [[meant], others] = await Promise.all([
    geocoder.ask(locator, 'search', { ...question, text, isUnfinished: true }),
    geocoder.ask(locator, 'search', { ...question, text }),
  ])
  if (!meant) return others
  const rest = others.filter(({ key }) => key !== meant.key)
  const score = Math.max(meant.score, others[0]?.score ?? 0)
  return [{ ...meant, score }, ...rest].slice(0, question.most)
}

async function candidateOf(
  { database, parameters }: GeocodeCall,
  reference: Reference,
  { place, score }: Pick<Found, 'place' | 'score'>,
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
