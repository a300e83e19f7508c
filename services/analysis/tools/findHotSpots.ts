import { type Colour, fill, marker, uniqueValues } from '../../catalog/symbols'
import { quote } from '../../database/columns'
import { decimal, integer } from '../../database/fields'
import inWorld from '../../geometry/inWorld'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, numberField } from '../fields'
import { levelOf } from '../giStar'
import {
  dimensionOf,
  halfWorld,
  lateral,
  lengthUnits,
  needAreas,
  readDistances,
  toGeography,
} from '../places'
import { renamed } from '../readLayer'
import type Sheet from '../Sheet'
import summarize from '../summarize'
import { extentOf } from '../surface'
import tool, { layer } from '../tool'
import type Workspace from '../Workspace'

const results = [
  decimal('GI_Z_SCORE', 'Gi* z-score'),
  decimal('GI_P_VALUE', 'Gi* p-value'),
  integer('NEIGHBORS', 'Neighbors'),
  integer('GI_BIN', 'Hot or cold spot'),
]
/** With fewer values, clusters could be due to chance. */
const fewest = 30
const usualNeighbours = 30
const usualCells = 2000

export default tool({
  label: 'Find Hot Spots',
  description:
    'Finds statistically significant clusters of high or low values using the Getis-Ord Gi* statistic. If you don’t select a field, points are first counted in cells.',
  inputs: {
    analysisLayer: layer('Points or areas'),
    analysisField: { label: 'Field to analyze', dataType: 'GPString', optional: true },
    aggregationPolygonLayer: { ...layer('Areas in which to count points'), optional: true },
    boundingPolygonLayer: {
      ...layer('Areas where points are possible'),
      description: 'Cells in these areas are counted even if they have no points.',
      optional: true,
    },
    distanceBand: {
      label: 'Neighborhood distance',
      dataType: 'GPDouble',
      description: `The default is the average distance to the nearest ${usualNeighbours} neighbors.`,
      optional: true,
    },
    units: { label: 'Units', dataType: 'GPString', value: 'Kilometers', choices: lengthUnits },
  },
  outputs: { hotSpotsResultLayer: 'Hot spots' },
  async run(values, work) {
    const given = await work.read(values.analysisLayer, 'analysisLayer')
    const dimension = dimensionOf(given)
    if (dimension === 2) throw new ServiceFault(400, `"${given.name}" has neither points nor areas.`)
    if (dimension === 3 && !values.analysisField) throw new ServiceFault(400, 'Select a field to analyze.')
    const [input, field] = values.analysisField
      ? [given, numberField(given, values.analysisField, 'analysisField').name]
      : [await countPoints(work, given, values), 'COUNT']
    const records = await work.select<{ id: number; value: number; x: number; y: number }>(
      input,
      `SELECT "OBJECTID" AS id, ${quote(field)}::float8 AS value, ST_X(place) AS x, ST_Y(place) AS y
      FROM (SELECT *, ${middle} AS place FROM part WHERE shape IS NOT NULL) AS records
      WHERE ${quote(field)} IS NOT NULL ORDER BY 1`,
    )
    if (records.length < fewest)
      throw new ServiceFault(
        400,
        `At least ${fewest} locations with a value are needed to find hot spots. There are only ${records.length}.`,
      )
    const places = records.map(({ x, y }) => [x, y] as const)
    const most = Math.min(usualNeighbours, Math.ceil(records.length / 10))
    const band = values.distanceBand
      ? readDistances([values.distanceBand], values.units)[0]
      : await work.compare('reachOf', places, most)
    work.run.say(`The neighborhood distance is ${(band / 1000).toLocaleString('en')} km.`)
    const spots = await work.compare(
      'hotSpotsOf',
      { places, values: records.map(({ value }) => value) },
      band,
    )
    const list = spots.map((spot, index) => [
      records[index].id,
      spot.z,
      spot.p,
      spot.neighbours,
      levelOf(spot),
    ])
    const copied = dataFields(input)
    const hotSpotsResultLayer = await work.make({
      name: `Hot Spots of ${given.name}`,
      geometryType: input.geometryType,
      fields: renamed([...copied, ...results]),
      renderer: rendererFor(input),
      select: (
        values,
      ) => `SELECT input.shape${columnsIn('input', copied)}, (spot->>1)::float8, (spot->>2)::float8, (spot->>3)::int, (spot->>4)::int
        FROM jsonb_array_elements(${values.add(JSON.stringify(list), 'text')}::jsonb) AS list(spot)
        JOIN ${input.table} AS input ON input."OBJECTID" = (spot->>0)::int ORDER BY input."OBJECTID"`,
    })
    return { hotSpotsResultLayer }
  },
})

/** The center of a shape, in degrees. It is also right for shapes that cross the date line. */
const middle = `CASE WHEN ST_XMax(shape) - ST_XMin(shape) < ${halfWorld} THEN ST_Transform(ST_Centroid(shape), 4326)
  ELSE ST_Centroid(${toGeography('shape')})::geometry END`

/** Counts points in the given areas, or else in hexagonal cells. */
async function countPoints(
  work: Workspace,
  points: Sheet,
  given: { aggregationPolygonLayer?: string; boundingPolygonLayer?: string },
): Promise<Sheet> {
  if (given.aggregationPolygonLayer) {
    const areas = await work.read(given.aggregationPolygonLayer, 'aggregationPolygonLayer')
    needAreas(areas)
    return summarize(work, areas, points, { name: areas.name, keepsEmpty: true })
  }
  const bounds =
    given.boundingPolygonLayer && (await work.read(given.boundingPolygonLayer, 'boundingPolygonLayer'))
  if (bounds) needAreas(bounds)
  const { xmin, ymin, xmax, ymax } = await extentOf(work, bounds || points)
  const cells = await work.make({
    name: 'Cells',
    geometryType: 'corvaneGeometryPolygon',
    fields: [],
    select: () => `SELECT ${inWorld('cell.geom', halfWorld)}
      FROM (SELECT ST_MakeEnvelope(${[xmin, ymin, xmax, ymax]}, 3857) AS extent) AS whole,
      LATERAL ST_HexagonGrid(greatest(1, sqrt(ST_Area(ST_Expand(extent, 1)) / ${usualCells} / 2.6)), extent) AS cell,
      ${lateral('ST_Centroid(cell.geom)', 'middle')}
      ${bounds ? `WHERE EXISTS (SELECT FROM ${bounds.table} AS bounds WHERE ST_Intersects(bounds.shape, ${inWorld('middle', halfWorld)}))` : ''}`,
  })
  return summarize(work, cells, points, { name: points.name, keepsEmpty: !!bounds })
}

const classes: [level: number, label: string, color: Colour][] = [
  [3, 'Hot spot, 99% certain', [202, 0, 32, 255]],
  [2, 'Hot spot, 95% certain', [239, 120, 90, 255]],
  [1, 'Hot spot, 90% certain', [250, 195, 170, 255]],
  [0, 'Not significant', [225, 225, 215, 200]],
  [-1, 'Cold spot, 90% certain', [175, 210, 230, 255]],
  [-2, 'Cold spot, 95% certain', [110, 170, 210, 255]],
  [-3, 'Cold spot, 99% certain', [5, 113, 176, 255]],
]

function rendererFor(input: Sheet): object {
  const symbol = (color: Colour) =>
    dimensionOf(input) === 1 ? marker(color, 7) : fill(color, [110, 110, 110, 120], 0.4)
  return uniqueValues(
    'GI_BIN',
    classes.map(([level, label, color]) => [level, label, symbol(color)]),
  )
}
