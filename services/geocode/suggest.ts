import type { Operation } from './Operation'
import readCoordinates from './readCoordinates'
import readSearchQuery, { readMaxResults } from './readSearchQuery'
import textOf from './textOf'

/** Suggests places while the user is typing. */
const suggest: Operation = async (call) => {
  const { geocoder, locator, parameters } = call
  const text = parameters.text ?? ''
  const maxSuggestions = readMaxResults('maxSuggestions', parameters.maxsuggestions, 5)
  const query = await readSearchQuery(call, 2 * maxSuggestions)
  const results = readCoordinates(text)
    ? []
    : await geocoder.run(locator, 'search', { ...query, text, isUnfinished: true })
  // List only one of several places with the same text, because the user couldn't tell them apart.
  const keysByText = new Map(results.toReversed().map(({ place, key }) => [textOf(place), key]))
  const suggestions = [...keysByText]
    .toReversed()
    .map(([name, magicKey]) => ({ text: name, magicKey, isCollection: false }))
  return { suggestions: suggestions.slice(0, maxSuggestions) }
}
export default suggest
