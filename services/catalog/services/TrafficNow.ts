import streets from '../../database/tables/streets'
import type { Street } from '../../database/town'
import { delays, townTimeZone, trafficLevelAt } from '../../routes/attributes'
import source from '../source'
import { type Color, line, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

/** Traffic conditions, each up to a delay as a fraction of the usual travel time. */
const conditions: [delay: number, name: string, color: Color][] = [
  [0.15, 'moving freely', [40, 160, 80, 255]],
  [0.4, 'slow', [245, 160, 30, 255]],
  [Number.POSITIVE_INFINITY, 'very slow', [205, 40, 40, 255]],
]

const kinds: [kind: Street['kind'], name: string, width: number][] = [
  ['arterial', 'Arterials', 6],
  ['collector', 'Collectors', 4],
  ['local', 'Local streets', 2],
]

const service: ServiceEntry = {
  name: 'Transportation/TrafficNow',
  description: 'Typical traffic at this time of day, as used for routes',
  copyright: 'Fictional data',
  kinds: ['MapServer'],
  layers: [
    {
      id: 0,
      name: 'Traffic',
      ...source(streets),
      displayField: 'NAME',
      get renderer() {
        const trafficLevel = trafficLevelAt(new Date(), townTimeZone)
        return uniqueValues(
          'CLASS',
          kinds.map(([kind, name, width]) => {
            const [, condition, color] = conditions.find(([delay]) => trafficLevel * delays[kind] < delay)!
            return [kind, `${name}: ${condition}`, line(color, width)]
          }),
        )
      },
    },
  ],
}
export default service
