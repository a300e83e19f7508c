import { type Color, fill, marker, uniqueValues } from '../../catalog/symbols'
import { quote } from '../../database/columns'
import { decimal, integer } from '../../database/fields'
import wrapToWorld from '../../geometry/wrapToWorld'
import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { columnsIn, dataFields, findNumericField } from '../fields'
import { levelOf } from '../giStar'
import {
  dimensionOf,
  halfWorld,
  lateral,
  lengthUnits,
  readDistances,
  requireAreas,
  toGeography,
} from '../places'
import { withColumnNames } from '../readLayer'
import summarize from '../summarize'
import { extentOf } from '../surface'
import tool, { layer } from '../tool'
import type Workspace from '../Workspace'

const resultFields = [
  decimal('GI_Z_SCORE', 'Gi* z-score'),
  decimal('GI_P_VALUE', 'Gi* p-value'),
  integer('NEIGHBORS', 'Neighbors'),
  integer('GI_BIN', 'Hot or cold spot'),
]
/** With fewer values, clusters could be due to chance. */
const minLocations = 30
const defaultNeighbors = 30
const defaultCells = 2000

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
      description: `The default is the average distance to the nearest ${defaultNeighbors} neighbors.`,
      optional: true,
    },
    units: { label: 'Units', dataType: 'GPString', value: 'Kilometers', choices: lengthUnits },
  },
  outputs: { hotSpotsResultLayer: 'Hot spots' },
  async run(values, workspace) {
    const source = await workspace.read(values.analysisLayer, 'analysisLayer')
    const dimension = dimensionOf(source)
    if (dimension === 2) throw new ServiceFault(400, `"${source.name}" has neither points nor areas.`)
    if (dimension === 3 && !values.analysisField) throw new ServiceFault(400, 'Select a field to analyze.')
    const input = values.analysisField ? source : await countPoints(workspace, source, values)
    // The number of points is in the last field. Its name varies, because the areas may have a field "COUNT", too.
    const { name: field } = values.analysisField
      ? findNumericField(source, values.analysisField, 'analysisField')
      : input.fields.at(-1)!
    const records = await workspace.select<{ id: number; value: number; x: number; y: number }>(
      input,
      `SELECT "OBJECTID" AS id, ${quote(field)}::float8 AS value, ST_X(center) AS x, ST_Y(center) AS y
      FROM (SELECT *, ${center} AS center FROM part WHERE shape IS NOT NULL) AS records
      WHERE ${quote(field)} IS NOT NULL ORDER BY 1`,
    )
    if (records.length < minLocations)
      throw new ServiceFault(
        400,
        `At least ${minLocations} locations with a value are needed to find hot spots. There are only ${records.length}.`,
      )
    const positions = records.map(({ x, y }) => [x, y] as const)
    const neighborCount = Math.min(defaultNeighbors, Math.ceil(records.length / 10))
    const radius = values.distanceBand
      ? readDistances([values.distanceBand], values.units)[0]
      : await workspace.runInThread('averageNeighborDistance', positions, neighborCount)
    workspace.run.info(`The neighborhood distance is ${(radius / 1000).toLocaleString('en')} km.`)
    const spots = await workspace.runInThread(
      'hotSpotsOf',
      { positions, values: records.map(({ value }) => value) },
      radius,
    )
    const list = spots.map((spot, index) => [
      records[index].id,
      spot.z,
      spot.p,
      spot.neighborCount,
      levelOf(spot),
    ])
    const copied = dataFields(input)
    const fields = withColumnNames([...copied, ...resultFields])
    const hotSpotsResultLayer = await workspace.createTable({
      name: `Hot Spots of ${source.name}`,
      geometryType: input.geometryType,
      fields,
      // If the input is an earlier result, it already has a field "GI_BIN".
      renderer: rendererFor(input, fields.at(-1)!.name),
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
const center = `CASE WHEN ST_XMax(shape) - ST_XMin(shape) < ${halfWorld} THEN ST_Transform(ST_Centroid(shape), 4326)
  ELSE ST_Centroid(${toGeography('shape')})::geometry END`

/** Counts points in the given areas, or else in hexagonal cells. */
async function countPoints(
  workspace: Workspace,
  points: AnalysisTable,
  options: { aggregationPolygonLayer?: string; boundingPolygonLayer?: string },
): Promise<AnalysisTable> {
  if (options.aggregationPolygonLayer) {
    const areas = await workspace.read(options.aggregationPolygonLayer, 'aggregationPolygonLayer')
    requireAreas(areas)
    return summarize(workspace, areas, points, { name: areas.name, keepsEmpty: true })
  }
  const bounds =
    options.boundingPolygonLayer &&
    (await workspace.read(options.boundingPolygonLayer, 'boundingPolygonLayer'))
  if (bounds) requireAreas(bounds)
  const { xmin, ymin, xmax, ymax } = await extentOf(workspace, bounds || points)
  const cells = await workspace.createTable({
    name: 'Cells',
    geometryType: 'corvaneGeometryPolygon',
    fields: [],
    select: () => `SELECT ${wrapToWorld('cell.geom', halfWorld)}
      FROM (SELECT ST_MakeEnvelope(${[xmin, ymin, xmax, ymax]}, 3857) AS extent) AS whole,
      LATERAL ST_HexagonGrid(greatest(1, sqrt(ST_Area(ST_Expand(extent, 1)) / ${defaultCells} / 2.6)), extent) AS cell,
      ${lateral('ST_Centroid(cell.geom)', 'center')}
      ${bounds ? `WHERE EXISTS (SELECT FROM ${bounds.table} AS bounds WHERE ST_Intersects(bounds.shape, ${wrapToWorld('center', halfWorld)}))` : ''}`,
  })
  return summarize(workspace, cells, points, { name: points.name, keepsEmpty: !!bounds })
}

const classes: [level: number, label: string, color: Color][] = [
  [3, 'Hot spot, 99% certain', [202, 0, 32, 255]],
  [2, 'Hot spot, 95% certain', [239, 120, 90, 255]],
  [1, 'Hot spot, 90% certain', [250, 195, 170, 255]],
  [0, 'Not significant', [225, 225, 215, 200]],
  [-1, 'Cold spot, 90% certain', [175, 210, 230, 255]],
  [-2, 'Cold spot, 95% certain', [110, 170, 210, 255]],
  [-3, 'Cold spot, 99% certain', [5, 113, 176, 255]],
]

function rendererFor(input: AnalysisTable, field: string): object {
  const symbol = (color: Color) =>
    dimensionOf(input) === 1 ? marker(color, 7) : fill(color, [110, 110, 110, 120], 0.4)
  return uniqueValues(
    field,
    classes.map(([level, label, color]) => [level, label, symbol(color)]),
  )
}
