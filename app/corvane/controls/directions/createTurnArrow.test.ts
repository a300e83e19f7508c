import { expect, it, test } from 'vitest'
import createTurnArrow, { firstPart, lastPart } from './createTurnArrow'

const round = (path: number[][]) =>
  path.map((position) => position.map((value) => Math.round(value * 100) / 100))
const north = [
  [0, -100],
  [0, 0],
]

test.each([
  [
    'within a segment',
    [
      [0, 0],
      [10, 0],
    ],
    4,
    [
      [0, 0],
      [4, 0],
    ],
  ],
  [
    'across a corner',
    [
      [0, 0],
      [3, 0],
      [3, 9],
    ],
    5,
    [
      [0, 0],
      [3, 0],
      [3, 2],
    ],
  ],
  [
    'across a zero-length segment',
    [
      [0, 0],
      [0, 0],
      [9, 0],
    ],
    5,
    [
      [0, 0],
      [5, 0],
    ],
  ],
  [
    'of a line that is too short',
    [
      [0, 0],
      [3, 0],
    ],
    5,
    [
      [0, 0],
      [3, 0],
    ],
  ],
  [
    'of a zero-length line',
    [
      [1, 1],
      [1, 1],
    ],
    5,
    [
      [1, 1],
      [1, 1],
    ],
  ],
])('finds the first or last part %s', (_, path, length, expected) => {
  expect(firstPart(path, length)).toEqual(expected)
  expect(lastPart(path.toReversed(), length)).toEqual(expected.toReversed())
})

it('the arrow follows the line before the turn, and points along the line after it', () => {
  const path = round(
    createTurnArrow(
      north,
      [
        [0, 0],
        [100, 0],
      ],
      1,
    ),
  )
  expect(path.slice(0, 4)).toEqual([
    [0, -25],
    [0, 0],
    [0, 0],
    [25, 0],
  ])
  const [tip, left, right, end] = path.slice(4)
  expect([tip, end]).toEqual([
    [25, 0],
    [25, 0],
  ])
  expect([left, right]).toEqual([
    [10.9, 5.13],
    [10.9, -5.13],
  ])
})

it('the arrow has the same size on the screen at every scale', () => {
  const small = createTurnArrow(
    north,
    [
      [0, 0],
      [100, 0],
    ],
    0.5,
  )
  expect(round(small).at(-1)).toEqual([12.5, 0])
})

it('extends a short last segment, so that the head points along it', () => {
  const bend = [
    [0, 0],
    [20, 0],
    [20, 5],
  ]
  expect(round(createTurnArrow(north, bend, 1)).at(-1)).toEqual([20, 16.33])
})

it("has a head at a stop, but none if there isn't enough room", () => {
  expect(round(createTurnArrow(north, null, 1)).at(-1)).toEqual([0, 0])
  expect(round(createTurnArrow(north, null, 1))).toHaveLength(6)
  const short = round(
    createTurnArrow(
      north,
      [
        [0, 0],
        [4, 0],
      ],
      1,
    ),
  )
  expect(short).toEqual([
    [0, -4],
    [0, 0],
    [4, 0],
  ])
})
