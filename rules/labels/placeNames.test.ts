import { expect, test } from 'vitest'
import CollisionIndex, { type Box } from './CollisionIndex'
import placeNames from './placeNames'

type Place = [x: number, weight: number]

/** On which side of its dot each place has its name. */
function sidesOf(...places: Place[]): Record<number, string> {
  const named = placeNames(
    new CollisionIndex(),
    places,
    ['name'],
    ([, weight]) => weight,
    ([x]): Box => [x - 5, -5, x + 5, 5],
    (_, [x], takeRoom): [number, string | undefined] => {
      const lefts = { right: x + 6, left: x - 66 }
      return [x, takeRoom(['right', 'left'] as const, (side) => [lefts[side], -5, lefts[side] + 60, 5])]
    },
  )
  return Object.fromEntries([...named].filter((each) => each?.[1]) as [number, string][])
}

test('no name lies over a dot that weighs as much as its own', () => {
  expect(sidesOf([0, 1], [-40, 1], [40, 1])).toEqual({ '-40': 'left', 40: 'right' })
  expect(sidesOf([0, 9], [40, 5], [80, 5])).toEqual({ 0: 'left', 80: 'right' })
})

test('a large place keeps its name among small ones, and covers none where another side is free', () => {
  expect(sidesOf([0, 9], [-40, 1], [40, 1])).toEqual({ 0: 'right', '-40': 'left' })
  expect(sidesOf([0, 9], [40, 1])).toEqual({ 0: 'left', 40: 'right' })
  // What lies on its own dot would have its name there in its stead.
  expect(sidesOf([0, 9], [3, 1])).toEqual({ 0: 'right' })
})

test('the first class of labels comes first among places that weigh alike', () => {
  const classesNamed = (...weights: number[]) => {
    const named = placeNames(
      new CollisionIndex(),
      weights.map((weight, index) => ({ weight, kind: index % 2 ? 'capital' : 'town' })),
      ['capital', 'town'],
      ({ weight }) => weight,
      () => undefined,
      (name, { kind }, takeRoom) => (kind === name && takeRoom([0], () => [0, 0, 1, 1]) === 0 ? name : null),
    )
    return [...named].filter(Boolean)
  }
  expect(classesNamed(1, 1, 1)).toEqual(['capital'])
  expect(classesNamed(2, 1)).toEqual(['town'])
})
