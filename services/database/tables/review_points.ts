import createSampleReport, { type Finding } from '../createSampleReport'
import reportTable from '../reportTable'
import type Table from '../Table'
import type { TableRecord } from '../Table'
import { Random, toDegrees, toMeters } from '../town'
import hydrants from './hydrants'
import lamps from './lamps'
import signs from './signs'

type Problem = [problem: string, notes: string, severity: number]

const sources: [layer: string, table: Table, reportCount: number, problems: Problem[]][] = [
  [
    'Hydrants',
    hydrants,
    54,
    [
      ['Positional Error', 'It’s on the other side of the intersection.', 2],
      ['Missing Feature(s)', 'There is a second hydrant here that’s missing from the map.', 1],
      ['Delete Feature', 'The hydrant was removed when the street was rebuilt.', 1],
      ['Attribute Error', 'The number on its cap is different.', 4],
    ],
  ],
  [
    'Signs',
    signs,
    38,
    [
      ['Attribute Error', 'The text on the sign is different.', 3],
      ['Delete Feature', 'Was taken down.', 4],
      ['Move Feature', 'Now located before the intersection.', 5],
    ],
  ],
  [
    'Street Lamps',
    lamps,
    46,
    [
      ['Attribute Error', 'Replaced with an LED light.', 5],
      ['Move Feature', '', 4],
      ['Missing Feature(s)', 'Two new lamps at the bus stop.', 3],
    ],
  ],
]

function* records(): Iterable<TableRecord> {
  const random = new Random(307)
  for (const [layer, table, reportCount, problems] of sources) {
    const features = [...table.records()]
    for (let i = 0; i < reportCount; i++) {
      const feature = random.integer(1, features.length)
      const { geometry } = features[feature - 1]
      if (geometry?.type !== 'Point') continue
      const [problem, notes, severity] = random.pick(problems)
      const isNew = problem.startsWith('Missing')
      const [east, north] = toMeters(geometry.coordinates)
      const finding: Finding = { session: random.pick([1, 2]), layer, problem, notes, severity }
      yield {
        geometry: {
          type: 'Point',
          coordinates: isNew ? toDegrees(east + random.integer(8, 25), north) : geometry.coordinates,
        },
        attributes: createSampleReport(random, { ...finding, ...(!isNew && { feature }) }),
      }
    }
  }
}

export default reportTable('review_points', 'corvaneGeometryPoint', records)
