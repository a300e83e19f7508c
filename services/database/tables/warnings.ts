import { feature } from 'topojson-client'
import { readUnitedStates } from '../atlas'
import { date, decimal, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import type { Position, Shape } from '../Table'
import { Random } from '../town'

type Circle = [longitude: number, latitude: number, radius: number]

/**
 * Made-up weather warnings, with the codes that weather offices use for them, and the areas around which they apply.
 */
const landWarnings: [product: string, phenomenon: string, ...around: Circle[]][] = [
  ['Areal Flood Watch', 'FA.A', [-85, 38, 4.5], [-92, 33, 3]],
  ['Areal Flood Advisory', 'FA.Y', [-84, 39, 2.5], [-121, 38, 2]],
  ['Areal Flood Warning', 'FA.W', [-86, 37, 1.6]],
  ['Flood Warning', 'FL.W', [-90, 38, 2], [-91, 31, 2], [-82, 34, 1.5]],
  ['Fire Weather Watch', 'FW.A', [-102, 36, 4]],
  ['Fire Weather Warning', 'FW.W', [-100, 35, 3.5], [-105, 33, 2]],
  ['Frost Advisory', 'FR.Y', [-83, 33, 3.5]],
  ['High Wind Watch', 'HW.A', [-109, 44, 3]],
  ['High Wind Warning', 'HW.W', [-106, 41, 3]],
  ['Wind Advisory', 'WI.Y', [-98, 40, 5], [-76, 42, 2.5]],
  ['Lake Wind Advisory', 'LW.Y', [-83.5, 32.5, 2], [-112, 40, 1.5]],
  ['Severe Thunderstorm Warning', 'SV.W', [-88, 36, 1.2], [-93, 34, 1]],
  ['Winter Weather Advisory', 'WW.Y', [-93, 45, 4], [-73, 43.5, 3]],
  ['Dense Fog Advisory', 'FG.Y', [-95, 31, 2.5], [-78, 37, 2]],
]

const seaWarnings: typeof landWarnings = [
  ['Gale Warning', 'GL.W', [-125, 43, 4], [-70, 41, 3.5]],
  ['Gale Watch', 'GL.A', [-75, 36, 3.5]],
  ['Hazardous Seas Warning', 'SE.W', [-125, 47, 3]],
  ['High Surf Advisory', 'SU.Y', [-121, 35, 2.5]],
  ['Marine Warning', 'MA.W', [-88, 29, 2]],
  ['Rip Current Statement', 'RP.S', [-80, 28, 2.5], [-97, 27.5, 2]],
  ['Small Craft Advisory', 'SC.Y', [-92, 28, 4], [-78, 32, 4], [-68, 44, 3]],
  ['Small Craft for Hazardous Seas Advisory', 'SW.Y', [-124, 39, 3]],
  ['Small Craft for Rough Bar Advisory', 'RB.Y', [-124.5, 45.5, 2]],
  ['Small Craft for Winds Advisory', 'SI.Y', [-119, 33, 2.5]],
  ['Storm Watch', 'SR.A', [-69, 39, 3]],
]

const source = 'Fictional data for testing'
const issuedAt = Date.UTC(2017, 2, 18, 20)
const hour = 3_600_000

const table: Table = {
  name: 'warnings',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    ...[
      'phenom',
      'sig',
      'warnid',
      'wfo',
      'event',
      'issuance',
      'expiration',
      'url',
      'msg_type',
      'prod_type',
    ].map((name) => text(name, name)),
    text('IDP_Source', 'IDP_Source'),
    text('IDP_Subset', 'IDP_Subset'),
    date('IDP_FileDate', 'IDP_FileDate'),
    date('IDP_IngestDate', 'IDP_IngestDate'),
    smallInteger('IDP_Current_Forecast', 'IDP_Current_Forecast'),
    smallInteger('IDP_Time_Series', 'IDP_Time_Series'),
    date('IDP_IssuedDate', 'IDP_IssuedDate'),
    date('IDP_ValidTime', 'IDP_ValidTime'),
    date('IDP_ValidEndTime', 'IDP_ValidEndTime'),
    smallInteger('IDP_FCST_HOUR', 'IDP_FCST_HOUR'),
    decimal('st_area_shape_', 'st_area_shape_'),
    decimal('st_length_shape_', 'st_length_shape_'),
  ],
  *records() {
    const random = new Random(318)
    const atlas = readUnitedStates()
    const counties = feature(atlas, atlas.objects.counties).features.map(({ geometry }) => geometry as Shape)
    for (const [products, shapes] of [
      [landWarnings, counties],
      [seaWarnings, [...seaZones()]],
    ] as const) {
      for (const [product, code, ...circles] of products) {
        const [phenom, sig] = code.split('.')
        for (const circle of circles) {
          const [number, office] = [random.integer(1, 99), `K${random.integer(100, 999)}`]
          const [from, hours] = [issuedAt - random.integer(0, 9) * hour, random.integer(6, 48)]
          for (const geometry of shapes.filter((shape) => isWithin(shape, circle))) {
            yield {
              geometry,
              attributes: {
                phenom,
                sig,
                wfo: office,
                event: String(number).padStart(4, '0'),
                warnid: `${office}.${code}.${number}`,
                issuance: new Date(from).toISOString(),
                expiration: new Date(from + hours * hour).toISOString(),
                url: `https://warnings.example.org/${office}/${code}/${number}`,
                msg_type: random.pick(['NEW', 'CON', 'EXT']),
                prod_type: product,
                IDP_Source: source,
                IDP_Subset: products === seaWarnings ? 'sea' : 'land',
                IDP_FileDate: issuedAt,
                IDP_IngestDate: issuedAt,
                IDP_IssuedDate: from,
                IDP_ValidTime: from,
                IDP_ValidEndTime: from + hours * hour,
                IDP_Current_Forecast: 1,
                IDP_Time_Series: 0,
                IDP_FCST_HOUR: 0,
              },
            }
          }
        }
      }
    }
  },
  completion: [
    // Delete sea zones whose center is on land. One shape of all land is searched ten times as fast as many shapes.
    `DELETE FROM warnings WHERE "IDP_Subset" = 'sea'
      AND ST_Intersects(ST_Centroid(shape), (
        SELECT ST_CollectionExtract(ST_Collect(shape), 3) FROM countries WHERE "CODE" IN ('US', 'CA', 'MX')))`,
    `UPDATE warnings SET "st_area_shape_" = round(ST_Area(shape)::numeric), "st_length_shape_" = round(ST_Perimeter(shape)::numeric)`,
  ],
}
export default table

/** Whether the first point of a shape is within a circle. */
function isWithin(shape: Shape, [longitude, latitude, radius]: Circle): boolean {
  let position: unknown = shape.coordinates
  while (Array.isArray(position) && Array.isArray(position[0])) position = position[0]
  const [x, y] = position as Position
  return Math.hypot((x - longitude) * Math.cos((latitude * Math.PI) / 180), y - latitude) < radius
}

/** Zones that are about half a degree wide, with irregular corners. */
function* seaZones(): Generator<Shape> {
  const corner = (column: number, row: number): Position => [
    column / 2 + 0.2 * Math.sin(column * 7 + row * 3),
    row / 2 + 0.2 * Math.sin(column * 5 + row * 11),
  ]
  for (let column = -264; column < -128; column++) {
    for (let row = 48; row < 100; row++) {
      const [first, ...others] = [
        [0, 0],
        [1, 0],
        [1, 1],
        [0, 1],
      ].map(([right, up]) => corner(column + right, row + up))
      yield { type: 'Polygon', coordinates: [[first, ...others, first]] }
    }
  }
}
