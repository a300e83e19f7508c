import incidents, { incidentKinds } from '../../database/tables/incidents'
import source from '../source'
import { type Color, fill, uniqueValues } from '../symbols'
import template from '../template'
import type { ServiceEntry } from '../types'

const colors: Record<string, [red: number, green: number, blue: number]> = {
  fire: [214, 69, 34],
  spill: [150, 70, 170],
  gas: [220, 160, 20],
  flood: [40, 110, 190],
}

const service: ServiceEntry = {
  name: 'Incidents',
  description: 'Areas where the fire department or the police are needed',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  editable: true,
  layers: [
    {
      id: 0,
      name: 'Incidents',
      ...source(incidents),
      displayField: 'NAME',
      renderer: uniqueValues(
        'KIND',
        Object.entries(incidentKinds).map(([kind, name]) => {
          const color = colors[kind]
          return [kind, name, fill([...color, 60] as Color, [...color, 255] as Color, 2)]
        }),
      ),
      templates: Object.entries(incidentKinds).map(([kind, name]) =>
        template(name, 'Polygon', { KIND: kind, NAME: name, STATE: 'active' }),
      ),
    },
  ],
}
export default service
