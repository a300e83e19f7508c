import collisions from '../../database/tables/collisions'
import roadworks from '../../database/tables/roadworks'
import source from '../source'
import { line, marker, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Transportation/Traffic',
  description: 'Roadwork and collisions in 2025',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  layers: [
    {
      id: 0,
      name: 'Collisions',
      ...source(collisions),
      displayField: 'SEVERITY',
      timeInfo: { startTimeField: 'HAPPENED' },
      renderer: uniqueValues('SEVERITY', [
        ['fatal', 'Fatal', marker([60, 0, 0, 255], 11)],
        ['injury', 'Injury', marker([215, 60, 40, 230], 8)],
        ['damage', 'Damage only', marker([240, 170, 80, 200], 6)],
      ]),
    },
    {
      id: 1,
      name: 'Roadwork',
      ...source(roadworks),
      displayField: 'STREET',
      timeInfo: { startTimeField: 'START_DATE', endTimeField: 'END_DATE' },
      renderer: uniqueValues('WORK', [
        ['paving', 'Paving', line([90, 90, 100, 255], 5)],
        ['water', 'Water main', line([50, 120, 200, 255], 5)],
        ['signals', 'Signals', line([225, 165, 30, 255], 5)],
        ['bridge', 'Bridge', line([150, 70, 140, 255], 5)],
      ]),
    },
  ],
}
export default service
