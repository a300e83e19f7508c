import type { Operation } from './Operation'
import readCoordinates from './readCoordinates'
import readQuestion, { readMost } from './readQuestion'
import textOf from './textOf'

/** Suggests places while the user is typing. */
const suggest: Operation = async (call) => {
  const { geocoder, locator, parameters } = call
  const text = parameters.text ?? ''
  const most = readMost('maxSuggestions', parameters.maxsuggestions, 5)
  const question = await readQuestion(call, 2 * most)
  const found = readCoordinates(text)
    ? []
    : await geocoder.ask(locator, 'search', { ...question, text, isUnfinished: true })
  // List only one of several places with the same text, because the user couldn't tell them apart.
  const texts = new Map(found.toReversed().map(({ place, key }) => [textOf(place), key]))
  const suggestions = [...texts]
    .toReversed()
    .map(([name, magicKey]) => ({ text: name, magicKey, isCollection: false }))
  return { suggestions: suggestions.slice(0, most) }
}
export default suggest
