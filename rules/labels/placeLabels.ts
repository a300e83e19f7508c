import type CollisionIndex from './CollisionIndex'
import type { Box } from './CollisionIndex'

/** How many features of a layer, largest first, are kept free of labels. Labels can cover smaller ones. */
export const maxReservedMarkers = 1500

/** Reserves the first spot that has room for a label, and returns it. `boxOf` returns nothing for unsuitable spots. */
export type ReserveSpace = <Spot>(
  spots: readonly Spot[],
  boxOf: (spot: Spot) => Box | undefined,
) => Spot | undefined

/**
 * Places the labels of a layer's features, largest first. Reserves the space of all features before placing the first
 * label, because a label over another feature would seem to belong to that one. A label covers features that weigh less
 * than its own only if there is no other room.
 */
export default function* placeLabels<Feature, LabelClass, Label>(
  collisions: CollisionIndex,
  features: Feature[],
  labelClasses: LabelClass[],
  weightOf: (feature: Feature) => number,
  markerOf: (feature: Feature) => Box | undefined,
  placeLabel: (labelClass: LabelClass, feature: Feature, reserveSpace: ReserveSpace) => Label,
): Generator<Label | null> {
  const markers = new Map<Feature, Box | undefined>()
  const weights = new Map<Box, number>()
  const reserveMarker = (feature: Feature) => {
    const marker = markerOf(feature)
    markers.set(feature, marker)
    if (!marker) return
    collisions.add(marker)
    weights.set(marker, weightOf(feature))
  }
  for (const feature of features.slice(0, maxReservedMarkers)) {
    reserveMarker(feature)
    yield null
  }
  const reserverFor = (feature: Feature): ReserveSpace => {
    if (!markers.has(feature)) reserveMarker(feature)
    const [ownMarker, weight] = [markers.get(feature), weightOf(feature)]
    let coversLesser = false
    const mayCover = (other: Box) => {
      const isLesser = (weights.get(other) ?? Infinity) < weight
      coversLesser ||= isLesser && !(ownMarker && contains(ownMarker, other))
      return isLesser || other === ownMarker
    }
    return (spots, boxOf) => {
      let best: { spot: (typeof spots)[number]; box: Box } | undefined
      for (const spot of spots) {
        const box = boxOf(spot)
        coversLesser = false
        if (!box || collisions.has(box, mayCover) || (coversLesser && best)) continue
        best = { spot, box }
        if (!coversLesser) break
      }
      if (best) collisions.add(best.box)
      return best?.spot
    }
  }
  // Among features of the same weight, the first label class has priority.
  for (let from = 0, to = 0; from < features.length; from = to) {
    const weight = weightOf(features[from]!)
    do to++
    while (to < features.length && weightOf(features[to]!) === weight)
    for (const labelClass of labelClasses)
      for (let i = from; i < to; i++) yield placeLabel(labelClass, features[i]!, reserverFor(features[i]!))
  }
}

/** Whether a dot is on another one, so that a name beside it would seem to belong to the other. */
function contains([left, top, right, bottom]: Box, dot: Box): boolean {
  const [x, y] = [(dot[0] + dot[2]) / 2, (dot[1] + dot[3]) / 2]
  return left < x && x < right && top < y && y < bottom
}
