/** So many features of a layer, the largest first, keep their places free: names may cover what is smaller. */
export const mostKeptFree = 1500

/**
 * Names the features of a layer, the largest first. All keep their places free before the first name takes one: lying
 * over another feature, it would seem to be that one's.
 */
export default function* placeNames<Feature, Name, Label>(
  features: Feature[],
  names: Name[],
  keepFree: (feature: Feature) => void,
  place: (name: Name, feature: Feature) => Label,
): Generator<Label | null> {
  for (const feature of features.slice(0, mostKeptFree)) {
    keepFree(feature)
    yield null
  }
  for (const name of names) for (const feature of features) yield place(name, feature)
}
