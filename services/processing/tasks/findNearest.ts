import { line, simple } from '../../catalog/symbols'
import { quote } from '../../database/columns'
import type { Renderer } from '../../maps/drawing/types'
import { checkResponseSize } from '../../requests/writeJson'
import featureTypes, { featureTypeNames, nameSql } from '../featureTypes'
import metersOf from '../metersOf'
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

/** The characters that each found feature takes up in the response, on the map and in the table. */
const charactersPerFeature = 300
const fields = fieldsOf({ KIND: 'Type', NAME: 'Name' }, { PLACE: 'Place', METRES: 'Distance (m)' })

export default task({
  label: 'Find the Nearest',
  description:
    'Finds the nearest trees, street lamps, stops or buildings to each location. Distances are in a straight line.',
  allowsGet: true,
  inputs: {
    Places: {
      label: 'Places',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
    },
    Kinds: {
      label: 'What to find',
      dataType: 'GPMultiValue:GPString',
      value: ['Bus and tram stops', 'Street lamps'],
      choices: featureTypeNames,
    },
    Number: {
      label: 'Number of each type',
      dataType: 'GPLong',
      description: '1 to 20.',
      value: 1,
    },
    Farthest: {
      label: 'Maximum distance',
      dataType: 'GPLinearUnit',
      value: { distance: 2, units: 'corvaneKilometers' },
    },
  },
  outputs: {
    Nearest: {
      label: 'Nearest features',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields,
    },
    Ways: {
      label: 'Lines to the nearest features',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolyline',
      fields,
      renderer: simple(line([60, 110, 190, 255], 2, 'corvaneSLSDash')) as Renderer,
    },
    Distances: { label: 'Distances', dataType: 'GPRecordSet', fields },
  },
  async run({ Places, Kinds, Number: number, Farthest }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const maxDistance = metersOf(Farthest, { min: 1, max: 50_000 })
    const maxPerType = Math.max(1, Math.min(20, number))
    checkResponseSize(
      locatedFeatures(Places).length * maxPerType * new Set(Kinds).size * charactersPerFeature,
    )
    const locationParameters = await shapeParameters(database, Places, 'Places')
    // Records without a location count, too. Otherwise, the numbers would be those of other records.
    const located = new Set<object>(locatedFeatures(Places))
    const numbers = Places.features.flatMap((feature, index) => (located.has(feature) ? index + 1 : []))
    const rows: { connector: string; endpoint: string; METRES: number; PLACE: number }[] = []
    for (const kind of new Set(Kinds)) {
      run.signal.throwIfAborted()
      const featureType = featureTypes[kind]
      const found = await database.query<(typeof rows)[number]>(
        `SELECT $4::text AS "KIND", name AS "NAME", index + 1 AS "PLACE", round(meters::numeric, 1)::float8 AS "METRES",
          ${asGeoJson('connector', 3)} AS connector, ${asGeoJson('ST_EndPoint(connector)', 3)} AS endpoint
        FROM (SELECT index, name, connector, ${lengthOf('connector')} AS meters FROM ${shapes} AS shapes,
          LATERAL (SELECT ${nameSql(featureType, 'feature')} AS name,
              ST_ShortestLine(shapes.shape, feature.shape) AS connector
            FROM ${quote(featureType.table.name)} AS feature
            ORDER BY feature.shape <-> shapes.shape LIMIT $5::int) AS nearest) AS found
        WHERE meters <= $6::float8 ORDER BY index, meters`,
        [...locationParameters, reference.srid, kind, maxPerType, maxDistance],
      )
      if (!found.length) run.warn(`No ${kind.toLowerCase()} were found within this distance.`)
      for (const row of found) rows.push({ ...row, PLACE: numbers[row.PLACE - 1] })
    }
    rows.sort((a, b) => a.PLACE - b.PLACE || a.METRES - b.METRES)
    const withShape = (column?: 'connector' | 'endpoint') =>
      rows.map(({ connector, endpoint, ...row }) =>
        column ? { ...row, shape: { connector, endpoint }[column] } : row,
      )
    return {
      Ways: featuresFrom(withShape('connector'), 'corvaneGeometryPolyline', reference, fields),
      Nearest: featuresFrom(withShape('endpoint'), 'corvaneGeometryPoint', reference, fields),
      Distances: tableFrom(withShape(), fields),
    }
  },
})
