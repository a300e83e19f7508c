import echoes from '../../database/tables/radar_echoes'
import source from '../source'
import { type Color, fill, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

const echo = (dbz: number, label: string, color: Color): [number, string, object] => [
  dbz,
  label,
  fill(color, [0, 0, 0, 0], 0),
]

const service: ServiceEntry = {
  name: 'nowcoast/radar_meteo_imagery_nexrad_time',
  description: 'Fictional rain, as seen by radar',
  copyright: 'Fictional data',
  kinds: ['MapServer'],
  layers: [
    {
      id: 1,
      name: 'Radar',
      ...source(echoes),
      displayField: 'DBZ',
      renderer: uniqueValues('DBZ', [
        echo(10, 'Drizzle', [100, 190, 230, 255]),
        echo(20, 'Light rain', [40, 160, 70, 255]),
        echo(30, 'Rain', [240, 220, 60, 255]),
        echo(40, 'Heavy rain', [240, 140, 40, 255]),
        echo(50, 'Hail', [210, 40, 40, 255]),
      ]),
    },
  ],
}
export default service
