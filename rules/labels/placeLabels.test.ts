import { expect, test } from 'vitest'
import CollisionIndex, { type Box } from './CollisionIndex'
import placeLabels from './placeLabels'

type Place = [x: number, weight: number]

/** On which side of its dot each place has its name, by `x`. */
function sidesOf(...places: Place[]): Record<number, string> {
  const labels = placeLabels(
    new CollisionIndex(),
    places,
    ['name'],
    ([, weight]) => weight,
    ([x]): Box => [x - 5, -5, x + 5, 5],
    (_, [x], reserveSpace): [number, string | undefined] => {
      const lefts = { right: x + 6, left: x - 66 }
      return [x, reserveSpace(['right', 'left'] as const, (side) => [lefts[side], -5, lefts[side] + 60, 5])]
    },
  )
  return Object.fromEntries([...labels].filter((each) => each?.[1]) as [number, string][])
}

test('a name never covers a dot with the same weight as its own', () => {
  expect(sidesOf([0, 1], [-40, 1], [40, 1])).toEqual({ '-40': 'left', 40: 'right' })
  expect(sidesOf([0, 9], [40, 5], [80, 5])).toEqual({ 0: 'left', 80: 'right' })
})

test('the name of a large place covers small ones only if no other side is free', () => {
  expect(sidesOf([0, 9], [-40, 1], [40, 1])).toEqual({ 0: 'right', '-40': 'left' })
  expect(sidesOf([0, 9], [40, 1])).toEqual({ 0: 'left', 40: 'right' })
  // If the name moved to the left, the small place would get its name on the right, next to the large dot.
  expect(sidesOf([0, 9], [3, 1])).toEqual({ 0: 'right' })
})

test('among places of the same weight, the first label class has priority', () => {
  const classesNamed = (...weights: number[]) => {
    const labels = placeLabels(
      new CollisionIndex(),
      weights.map((weight, index) => ({ weight, kind: index % 2 ? 'capital' : 'town' })),
      ['capital', 'town'],
      ({ weight }) => weight,
      () => undefined,
      (name, { kind }, reserveSpace) =>
        kind === name && reserveSpace([0], () => [0, 0, 1, 1]) === 0 ? name : null,
    )
    return [...labels].filter(Boolean)
  }
  expect(classesNamed(1, 1, 1)).toEqual(['capital'])
  expect(classesNamed(2, 1)).toEqual(['town'])
})
