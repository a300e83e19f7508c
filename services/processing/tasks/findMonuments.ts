import metersOf from '../metersOf'
import {
  asGeoJson,
  featuresFrom,
  fieldsOf,
  lengthOf,
  outputReference,
  shapeParameters,
  shapes,
} from '../shapes'
import task from '../Task'

const fields = fieldsOf({ NAME: 'Name' }, { METRES: 'Distance (m)' })

export default task({
  label: 'Find Monuments',
  description: 'Finds the monuments near a planned building site.',
  allowsGet: true,
  inputs: {
    Place: { label: 'Place', dataType: 'GPFeatureRecordSetLayer', geometryType: 'corvaneGeometryPoint' },
    Distance: {
      label: 'Distance',
      dataType: 'GPLinearUnit',
      value: { distance: 500, units: 'corvaneFeet' },
    },
    Listed_Before: { label: 'Listed before', dataType: 'GPDate', optional: true },
  },
  outputs: {
    Monuments: {
      label: 'Monuments',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields,
    },
    First_Listed: { label: 'Earliest listing date', dataType: 'GPDate' },
  },
  async run({ Place, Distance, Listed_Before }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const rows = await database.query<{ listed: number | null }>(
      `SELECT name AS "NAME", round(meters::numeric, 1)::float8 AS "METRES", ${asGeoJson('shape', 3)} AS shape,
        extract(epoch FROM listed)::float8 * 1000 AS listed
      FROM (SELECT "NAME" AS name, monuments.shape, "LISTED" AS listed,
          min(${lengthOf('ST_ShortestLine(shapes.shape, monuments.shape)')}) AS meters
        FROM monuments JOIN ${shapes} AS shapes ON ST_DWithin(shapes.shape, monuments.shape, $4::float8 * 1.5)
        GROUP BY "OBJECTID") AS found
      WHERE meters <= $4 AND ($5::float8 IS NULL OR listed < to_timestamp($5 / 1000) AT TIME ZONE 'UTC')
      ORDER BY meters`,
      [
        ...(await shapeParameters(database, Place, 'Place')),
        reference.srid,
        metersOf(Distance, { min: 1, max: 5000 }),
        Listed_Before ?? null,
      ],
    )
    const dates = rows.flatMap(({ listed }) => listed ?? [])
    const monuments = rows.map(({ listed: _, ...row }) => row)
    return {
      Monuments: featuresFrom(monuments, 'corvaneGeometryPoint', reference, fields),
      First_Listed: dates.length ? Math.min(...dates) : undefined,
    }
  },
})
