import reviewAreas from '../../database/tables/review_areas'
import reviewLines from '../../database/tables/review_lines'
import reviewPoints from '../../database/tables/review_points'
import reviewSessions from '../../database/tables/review_sessions'
import source from '../source'
import { type Color, fill, line, marker, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

/** The colors by severity, the worst first. */
const colors: Color[] = [
  [216, 2, 2, 255],
  [223, 55, 12, 255],
  [231, 109, 22, 255],
  [231, 109, 22, 255],
  [255, 236, 90, 255],
]

const bySeverity = (symbol: (color: Color) => object) =>
  uniqueValues(
    'severity',
    colors.map((color, index) => [index + 1, `Severity ${index + 1}`, symbol(color)]),
    symbol([0, 197, 255, 255]),
  )

const service: ServiceEntry = {
  name: 'DataReview',
  description: 'Errors in the data of the sample town, reported by citizens, staff and automatic checks',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  editable: true,
  rights: ['Create', 'Update'],
  review: true,
  layers: [
    {
      id: 0,
      name: 'Reported points',
      ...source(reviewPoints),
      displayField: 'reviewstatus',
      renderer: bySeverity((color) => marker(color, 9, [60, 50, 40, 255])),
    },
    {
      id: 1,
      name: 'Reported lines',
      ...source(reviewLines),
      displayField: 'reviewstatus',
      renderer: bySeverity((color) => line(color, 5)),
    },
    {
      id: 2,
      name: 'Reported areas',
      ...source(reviewAreas),
      displayField: 'reviewstatus',
      renderer: bySeverity(([r, g, b]) => fill([r, g, b, 110], [r, g, b, 255], 1.5)),
    },
    { id: 3, name: 'Sessions', ...source(reviewSessions), displayField: 'sessionname' },
  ],
}
export default service
