import bicycleRoutes from '../../database/tables/bicycle_routes'
import projects from '../../database/tables/projects'
import source from '../source'
import { type Color, fill, line, uniqueValues } from '../symbols'
import template from '../template'
import type { ServiceEntry } from '../types'

const area = (code: string, name: string, [r, g, b]: number[]): [string, string, object] => [
  code,
  name,
  fill([r, g, b, 110] as Color, [r * 0.6, g * 0.6, b * 0.6, 255].map(Math.round) as Color, 1.5),
]

const service: ServiceEntry = {
  name: 'CityProjects',
  description: 'Building projects and bicycle routes planned by the city',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  editable: true,
  layers: [
    {
      id: 0,
      name: 'Bicycle routes',
      ...source(bicycleRoutes),
      displayField: 'NAME',
      hasAttachments: true,
      renderer: uniqueValues(
        'STATE',
        [
          ['built', 'Built', line([40, 130, 90, 255], 3.5)],
          ['planned', 'Planned', line([40, 130, 90, 255], 3, 'corvaneSLSDash')],
          ['proposed', 'Proposed', line([40, 130, 90, 255], 2.5, 'corvaneSLSDot')],
        ],
        line([120, 120, 120, 255], 2),
      ),
      templates: [
        template('Proposed route', 'Line', { STATE: 'proposed', WIDTH_CM: 350 }, 'A route for discussion'),
      ],
    },
    {
      id: 1,
      name: 'Projects',
      ...source(projects),
      displayField: 'NAME',
      hasAttachments: true,
      renderer: uniqueValues(
        'LAND_USE',
        [
          area('housing', 'Housing', [235, 180, 70]),
          area('mixed', 'Mixed use', [225, 110, 90]),
          area('industry', 'Industry', [150, 120, 190]),
          area('public', 'Public building', [80, 140, 200]),
          area('park', 'Park', [110, 180, 100]),
        ],
        fill([160, 160, 160, 110], [90, 90, 90, 255], 1.5),
      ),
      templates: [
        template('New project', 'Polygon', { NAME: 'New project', LAND_USE: 'mixed' }),
        template('New park', 'AutoCompletePolygon', { NAME: 'New park', LAND_USE: 'park' }),
      ],
    },
  ],
}
export default service
