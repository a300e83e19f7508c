import { setTimeout as wait } from 'node:timers/promises'
import { line, simple } from '../../catalog/symbols'
import type { Row } from '../../database/Database'
import type { Renderer } from '../../maps/drawing/types'
import metersOf from '../metersOf'
import { asGeoJson, featuresFrom, fieldsOf, idsWithin, lengthOf, outputReference } from '../shapes'
import task from '../Task'

/** Milliseconds to pause after each block. Nobody waits for this check, so maps and searches take precedence. */
const pause = 45
const fields = fieldsOf({ FIRST: 'Building', SECOND: 'Other building' }, { METRES: 'Distance (m)' })

export default task({
  label: 'Check the Distance Between Buildings',
  description:
    'Goes block by block and finds buildings that are closer together than fire safety rules allow. Checking the whole town takes about a minute.',
  inputs: {
    Least_Distance: {
      label: 'Minimum distance',
      dataType: 'GPLinearUnit',
      description: 'Up to 30 m.',
      value: { distance: 5, units: 'corvaneMeters' },
    },
    Area: {
      label: 'Limit to this area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      optional: true,
    },
  },
  outputs: {
    Gaps: {
      label: 'Buildings too close together',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolyline',
      fields,
      renderer: simple(line([200, 30, 40, 255], 4)) as Renderer,
    },
    Count: { label: 'Number of pairs', dataType: 'GPLong' },
  },
  async run({ Least_Distance, Area }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const min = metersOf(Least_Distance, { min: 0.1, max: 30 })
    const buildingIds = Area?.features.length ? await idsWithin(run, 'buildings', [Area, 'Area']) : null
    // The number of a parcel starts with that of its block.
    const blocks = await database.query<{ ids: number[] }>(
      `SELECT array_agg("OBJECTID") AS ids FROM buildings WHERE $1::int[] IS NULL OR "OBJECTID" = ANY($1)
      GROUP BY left("PARCEL_NO", 4) ORDER BY left("PARCEL_NO", 4)`,
      [buildingIds],
    )
    const gaps: Row[] = []
    for (const [index, { ids }] of blocks.entries()) {
      run.signal.throwIfAborted()
      if (index % 50 === 0)
        run.info(`Checked ${index} of ${blocks.length} blocks: ${gaps.length} pairs so far.`)
      gaps.push(
        ...(await database.query(
          `SELECT first AS "FIRST", second AS "SECOND", round(meters::numeric, 2)::float8 AS "METRES", ${asGeoJson('gap', 3)} AS shape
          FROM (SELECT *, ${lengthOf('gap')} AS meters FROM (
            SELECT one."ADDRESS" AS first, other."ADDRESS" AS second, ST_ShortestLine(one.shape, other.shape) AS gap
            FROM buildings AS one JOIN buildings AS other
            ON (one."OBJECTID" < other."OBJECTID" OR one."OBJECTID" > other."OBJECTID" AND NOT other."OBJECTID" = ANY($4::int[]))
              AND ST_DWithin(one.shape, other.shape, $2::float8 * 1.5)
            WHERE one."OBJECTID" = ANY($1::int[])) AS pairs) AS pairs
          WHERE meters < $2`,
          [ids, min, reference.srid, buildingIds],
        )),
      )
      await wait(pause)
    }
    run.info(`Checked all ${blocks.length} blocks.`)
    return { Gaps: featuresFrom(gaps, 'corvaneGeometryPolyline', reference, fields), Count: gaps.length }
  },
})
