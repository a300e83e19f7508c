import buildings from '../../database/tables/buildings'
import inspections from '../../database/tables/inspections'
import parcels from '../../database/tables/parcels'
import streets from '../../database/tables/streets'
import trees from '../../database/tables/trees'
import zoning from '../../database/tables/zoning'
import { toMany, toOne } from '../relationships'
import source from '../source'
import { type Color, classBreaks, fill, labels, line, marker, simple, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

const house = (color: Color) => fill(color, [90, 85, 90, 255], 0.4)
const transparent: Color = [0, 0, 0, 0]
const zone = (code: string, name: string, color: Color): [string, string, object] => [
  code,
  name,
  fill(color, transparent, 0),
]
const health = (code: string, name: string, color: Color): [string, string, object] => [
  code,
  name,
  marker(color, 7, [255, 255, 255, 200], 0.5),
]

const service: ServiceEntry = {
  name: 'Planning/LandAndBuildings',
  description:
    'Zoning, parcels, buildings and their inspections in a fictional town with the street plan of Lincoln, Nebraska',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 4000,
  layers: [
    { id: 0, name: 'Buildings', type: 'Group Layer' },
    {
      id: 1,
      name: 'Houses',
      description: 'Buildings by number of stories',
      parent: 0,
      ...source(buildings),
      displayField: 'ADDRESS',
      minScale: 16_000,
      renderer: classBreaks('STOREYS', 1, [
        [2, '1 or 2 stories', house([226, 220, 210, 255])],
        [4, '3 or 4', house([190, 182, 176, 255])],
        [8, '5 to 8', house([146, 138, 140, 255])],
        [20, 'More than 8', house([96, 90, 102, 255])],
      ]),
      relationships: [toMany(0, 'Inspections', 8, 'BUILDING_NO'), toOne(1, 'Parcel', 6, 'PARCEL_NO')],
    },
    { id: 2, name: 'Streets and trees', type: 'Group Layer' },
    {
      id: 3,
      name: 'Trees',
      description: 'Street trees by health, with larger symbols for thicker trunks',
      parent: 2,
      ...source(trees),
      displayField: 'SPECIES',
      minScale: 15_000,
      renderer: {
        ...uniqueValues('HEALTH', [
          health('good', 'Good', [60, 140, 70, 220]),
          health('fair', 'Fair', [190, 175, 60, 220]),
          health('poor', 'Poor', [190, 80, 50, 220]),
        ]),
        visualVariables: [
          {
            type: 'sizeInfo',
            field: 'TRUNK_CM',
            minDataValue: 5,
            maxDataValue: 120,
            minSize: 4,
            maxSize: 18,
          },
        ],
      },
    },
    {
      id: 4,
      name: 'Streets',
      parent: 2,
      ...source(streets),
      displayField: 'NAME',
      renderer: uniqueValues('CLASS', [
        ['arterial', 'Arterial', line([255, 255, 255, 255], 4)],
        ['collector', 'Collector', line([255, 255, 255, 255], 2.5)],
        ['local', 'Local street', line([255, 255, 255, 255], 1.2)],
      ]),
      labelingInfo: [
        labels('[NAME]', [80, 70, 60, 255], 8, {
          placement: 'corvaneServerLinePlacementAboveAlong',
          minScale: 12_000,
        }),
      ],
    },
    { id: 5, name: 'Land', type: 'Group Layer' },
    {
      id: 6,
      name: 'Parcels',
      parent: 5,
      ...source(parcels),
      displayField: 'ADDRESS',
      minScale: 16_000,
      renderer: simple(fill([255, 255, 255, 40], [150, 150, 150, 255], 0.5), 'Parcel'),
      relationships: [toMany(1, 'Buildings', 1, 'PARCEL_NO')],
    },
    {
      id: 7,
      name: 'Zoning',
      description: 'Permitted land use',
      parent: 5,
      ...source(zoning),
      displayField: 'ZONE',
      transparency: 20,
      renderer: uniqueValues('ZONE', [
        zone('B-4', 'Central business', [222, 118, 120, 255]),
        zone('B-1', 'Local business', [238, 166, 150, 255]),
        zone('R-6', 'Residential, high density', [226, 186, 128, 255]),
        zone('R-4', 'Residential, medium density', [240, 214, 160, 255]),
        zone('R-2', 'Residential, low density', [245, 235, 205, 255]),
        zone('I-1', 'Industrial', [190, 176, 208, 255]),
        zone('P', 'Park and open space', [160, 202, 146, 255]),
      ]),
    },
    {
      id: 8,
      name: 'Inspections',
      ...source(inspections),
      displayField: 'KIND',
      relationships: [toOne(0, 'Building', 1, 'BUILDING_NO')],
    },
  ],
}
export default service
