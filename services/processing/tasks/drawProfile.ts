import getGroundRaster from '../../files/getGroundRaster'
import { valueAt } from '../../formats/GeoRaster'
import { readSpatialReference } from '../../geometry/references'
import ServiceFault from '../../ServiceFault'
import {
  asGeoJson,
  featuresFrom,
  fieldsOf,
  lengthOf,
  locatedFeatures,
  outputReference,
  shapeParameters,
  shapes,
  tableFrom,
} from '../shapes'
import task from '../Task'

const fields = fieldsOf({}, { METRES: 'Distance (m)', VALUE: 'Value' })

const groundHeight = 'Height of the ground (m)'

/** SQL expressions for the value at `point`, from the tables of the sample town. */
const measures: Record<string, string> = {
  'Storeys of buildings':
    'coalesce((SELECT "STOREYS" FROM buildings WHERE ST_Intersects(shape, point) LIMIT 1), 0)',
  'Land value ($ per m²)':
    '(SELECT "LAND_VALUE"::float8 / nullif("AREA_M2", 0) FROM parcels WHERE ST_Intersects(shape, point) LIMIT 1)',
}

export default task({
  label: 'Draw a Profile',
  description:
    'Shows values at regular intervals along a line: the ground elevation, the number of stories of the buildings, the land value, or the values of your own raster.',
  inputs: {
    Line: {
      label: 'Line',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolyline',
    },
    Measure: {
      label: 'Values to show',
      dataType: 'GPString',
      value: groundHeight,
      choices: [groundHeight, ...Object.keys(measures)],
    },
    Surface: {
      label: 'Raster',
      dataType: 'GPRasterDataLayer',
      description: 'A GeoTIFF. If you add one, its values are shown instead of those selected above.',
      optional: true,
    },
    Steps: { label: 'Number of steps', dataType: 'GPLong', description: '2 to 2000.', value: 200 },
  },
  outputs: {
    Points: {
      label: 'Points along the line',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields,
    },
    Profile: { label: 'Profile', dataType: 'GPRecordSet', fields },
    Length: { label: 'Length', dataType: 'GPLinearUnit' },
    Highest: { label: 'Highest value', dataType: 'GPDouble' },
  },
  async run({ Line, Measure, Surface, Steps }, run) {
    const { database } = run.context
    if (!(Steps >= 2 && Steps <= 2000)) throw new ServiceFault(400, 'Enter 2 to 2000 steps.')
    const lines = locatedFeatures(Line)
    const isLine = ({ geometry }: (typeof lines)[number]) =>
      'paths' in geometry && geometry.paths.some((path) => new Set(path.map(String)).size > 1)
    if (lines.length !== 1 || !isLine(lines[0])) throw new ServiceFault(400, 'Draw one line for the profile.')
    const reference = await outputReference(run)
    const line = await shapeParameters(database, Line, 'Line')
    const raster = Surface ? await run.readRaster(Surface) : Measure === groundHeight && getGroundRaster()
    const srid = raster ? (await readSpatialReference(database, String(raster.wkid), 'Raster')).srid : 3857
    // Following a line with many corners can take long.
    const rows = await database.compute<{
      METRES: number
      shape: string
      x: number
      y: number
      point: string
    }>(
      `WITH parts AS MATERIALIZED (SELECT geom AS line, ST_Length(geom) AS length,
            sum(ST_Length(geom)) OVER (ORDER BY path) AS part_end
          FROM ${shapes} AS shapes, ST_Dump(shape) WHERE ST_Length(geom) > 0),
        intervals AS (SELECT step, max(part_end) * (step - 1) / ($5::float8 - 1) AS step_start,
            max(part_end) * step / ($5::float8 - 1) AS step_end
          FROM parts, generate_series(0, $5::int - 1) AS step GROUP BY step),
        sections AS (SELECT step, part_end, line, greatest(0, 1 - (part_end - step_start) / length) AS start_fraction,
            greatest(0, least(1, 1 - (part_end - step_end) / length)) AS end_fraction
          FROM intervals JOIN parts ON step_end >= part_end - length AND step_start < part_end),
        steps AS MATERIALIZED (SELECT step,
            (array_agg(ST_LineInterpolatePoint(line, end_fraction) ORDER BY part_end DESC))[1] AS point,
            sum(${lengthOf('ST_LineSubstring(line, start_fraction, end_fraction)')}) AS meters
          FROM sections GROUP BY step)
      SELECT sum(meters) OVER (ORDER BY step) AS "METRES", point::text AS point,
        ${asGeoJson('point', 3)} AS shape, ST_X(ST_Transform(point, $4::int)) AS x, ST_Y(ST_Transform(point, $4::int)) AS y
      FROM steps ORDER BY step`,
      [...line, reference.srid, srid, Steps],
    )
    const measured = raster
      ? rows.map(({ x, y }) => ({ value: valueAt(raster, x, y) }))
      : await database.query<{ value: number | null }>(
          `SELECT ${measures[Measure]} AS value
          FROM (SELECT item::geometry AS point, index FROM unnest($1::text[]) WITH ORDINALITY AS list(item, index) OFFSET 0) AS points
          ORDER BY index`,
          [rows.map(({ point }) => point)],
        )
    const profile = rows.map(({ METRES, shape }, index) => ({
      shape,
      METRES: Math.round(METRES * 10) / 10,
      VALUE: round(measured[index].value),
    }))
    const values = profile.flatMap(({ VALUE }) => VALUE ?? [])
    if (!values.length)
      throw new ServiceFault(400, 'There are no values along this line. Draw it somewhere else.')
    if (values.length < profile.length)
      run.warn(`There is no value at ${profile.length - values.length} of ${profile.length} points.`)
    return {
      Points: featuresFrom(profile, 'corvaneGeometryPoint', reference, fields),
      Profile: tableFrom(
        profile.map(({ METRES, VALUE }) => ({ METRES, VALUE })),
        fields,
      ),
      Length: { distance: profile.at(-1)!.METRES, units: 'corvaneMeters' },
      Highest: Math.max(...values),
    }
  },
})

/** Rounds to five digits, but keeps those before the decimal point. */
function round(value: number | null | undefined): number | null {
  if (value == null) return null
  return Math.abs(value) < 1e5 ? Number(value.toPrecision(5)) : Math.round(value)
}
