import bicycleRoutes from '../../database/tables/bicycle_routes'
import busStops from '../../database/tables/bus_stops'
import clinics from '../../database/tables/clinics'
import parks from '../../database/tables/parks'
import schools from '../../database/tables/schools'
import source from '../source'
import { fill, line, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Neighbourhood',
  description: 'Schools, doctors, bus stops, bicycle routes and parks in the sample town',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  layers: [
    {
      id: 0,
      name: 'Schools',
      ...source(schools),
      displayField: 'NAME',
      hasAttachments: true,
      renderer: simple(marker([196, 88, 24, 255], 11, [255, 255, 255, 255], 1.5), 'School'),
    },
    {
      id: 1,
      name: 'Doctors',
      ...source(clinics),
      displayField: 'DOCTOR',
      hasAttachments: true,
      renderer: simple(marker([176, 42, 72, 255], 9, [255, 255, 255, 255], 1.5), 'Doctor'),
    },
    {
      id: 2,
      name: 'Bus stops',
      ...source(busStops),
      displayField: 'NAME',
      renderer: simple(marker([42, 96, 160, 255], 7, [255, 255, 255, 255], 1), 'Bus stop'),
    },
    {
      id: 3,
      name: 'Bicycle routes',
      ...source(bicycleRoutes),
      displayField: 'NAME',
      renderer: simple(line([110, 70, 150, 255], 3), 'Bicycle route'),
    },
    {
      id: 4,
      name: 'Parks',
      ...source(parks),
      displayField: 'NAME',
      renderer: simple(fill([110, 175, 95, 120], [70, 130, 60, 255], 1), 'Park'),
    },
  ],
}
export default service
