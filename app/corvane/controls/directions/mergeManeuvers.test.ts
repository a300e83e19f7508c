import { expect, test } from 'vitest'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import mergeManeuvers, { type Maneuver } from './mergeManeuvers'
import { withKey } from './stops'

const stop = withKey({ name: 'A', feature: new Graphic() })
const waypoint = withKey({ name: 'DWWP', feature: new Graphic(null, null, { isWaypoint: true }) })

/** Creates a maneuver for each type. Each one is a step along the x-axis. */
function maneuvers(...types: string[]): Maneuver[] {
  return types.map((name, x) => {
    const [kind, at] = name.split('@')
    const paths = [
      [
        [x, 0],
        [x + 1, 0],
      ],
    ]
    const attributes = { maneuverType: `corvaneDMT${kind}`, text: String(x), length: 1, time: 2 }
    const graphic = new Graphic(new Polyline({ paths, spatialReference: { wkid: 4326 } }), null, attributes)
    return { graphic, strings: [], stop: { A: stop, w: waypoint }[at ?? ''] }
  })
}

test.each([
  [
    ['Depart@A', 'Straight', 'Stop@A'],
    [[0], [1], [2]],
  ],
  [
    ['Depart@A', 'TurnLeft', 'Stop@w', 'Depart@w', 'Straight', 'Stop@A'],
    [[0], [1, 2, 3, 4], [5]],
  ],
  [
    ['Depart@A', 'TurnLeft', 'Stop@w', 'Depart@w', 'TurnRight', 'Stop@A'],
    [[0], [1, 2], [3, 4], [5]],
  ],
  [
    ['Depart@A', 'Straight', 'Stop@w', 'Depart@w', 'Straight', 'Stop@w', 'Depart@w', 'Straight', 'Stop@A'],
    [[0], [1, 2, 3, 4, 5, 6, 7], [8]],
  ],
  [
    ['Depart@w', 'Straight', 'Stop@A'],
    [[0, 1], [2]],
  ],
])('merges the maneuvers %j into %j', (types, expected) => {
  const all = maneuvers(...types)
  const steps = mergeManeuvers(all)
  expect(steps.map(({ parts }) => parts.map((part) => all.indexOf(part)))).toEqual(expected)
  for (const [i, { graphic }] of steps.entries()) {
    const parts = expected[i]!
    expect(graphic.attributes).toMatchObject({ length: parts.length, time: 2 * parts.length })
    expect((graphic.geometry as Polyline).paths[0]).toHaveLength(parts.length + 1)
  }
})
