import type CollisionIndex from './CollisionIndex'
import type { Box } from './CollisionIndex'

/** How many features of a layer, largest first, are kept free of names. Names can cover smaller ones. */
export const mostKeptFree = 1500

/** Reserves the first spot that has room for a name, and returns it. `boxOf` returns nothing for unsuitable spots. */
export type TakeRoom = <Spot>(
  spots: readonly Spot[],
  boxOf: (spot: Spot) => Box | undefined,
) => Spot | undefined

/**
 * Places the names of a layer's features, largest first. Reserves the space of all features before placing the first
 * name, because a name over another feature would seem to belong to that one. A name covers features that weigh less
 * than its own only if there is no other room.
 */
export default function* placeNames<Feature, Name, Label>(
  taken: CollisionIndex,
  features: Feature[],
  names: Name[],
  weightOf: (feature: Feature) => number,
  markerOf: (feature: Feature) => Box | undefined,
  place: (name: Name, feature: Feature, takeRoom: TakeRoom) => Label,
): Generator<Label | null> {
  const markers = new Map<Feature, Box | undefined>()
  const weights = new Map<Box, number>()
  const keepFree = (feature: Feature) => {
    const marker = markerOf(feature)
    markers.set(feature, marker)
    if (!marker) return
    taken.add(marker)
    weights.set(marker, weightOf(feature))
  }
  for (const feature of features.slice(0, mostKeptFree)) {
    keepFree(feature)
    yield null
  }
  const roomFor = (feature: Feature): TakeRoom => {
    if (!markers.has(feature)) keepFree(feature)
    const [own, weight] = [markers.get(feature), weightOf(feature)]
    let isOverLess = false
    const mayCover = (other: Box) => {
      const isLess = (weights.get(other) ?? Infinity) < weight
      isOverLess ||= isLess && !(own && holds(own, other))
      return isLess || other === own
    }
    return (spots, boxOf) => {
      let found: { spot: (typeof spots)[number]; box: Box } | undefined
      for (const spot of spots) {
        const box = boxOf(spot)
        isOverLess = false
        if (!box || taken.has(box, mayCover) || (isOverLess && found)) continue
        found = { spot, box }
        if (!isOverLess) break
      }
      if (found) taken.add(found.box)
      return found?.spot
    }
  }
  // Among features of the same weight, the first label class has priority.
  for (let from = 0, to = 0; from < features.length; from = to) {
    const weight = weightOf(features[from]!)
    do to++
    while (to < features.length && weightOf(features[to]!) === weight)
    for (const name of names)
      for (let i = from; i < to; i++) yield place(name, features[i]!, roomFor(features[i]!))
  }
}

/** Whether a dot is on another one, so that a name beside it would seem to belong to the other. */
function holds([left, top, right, bottom]: Box, dot: Box): boolean {
  const [x, y] = [(dot[0] + dot[2]) / 2, (dot[1] + dot[3]) / 2]
  return left < x && x < right && top < y && y < bottom
}
