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
    const places = await shapeParameters(database, Places, 'Places')
    const rows: { way: string; end: string; METRES: number; PLACE: number }[] = []
    for (const kind of new Set(Kinds)) {
      run.signal.throwIfAborted()
      const featureType = featureTypes[kind]
      const found = await database.query<(typeof rows)[number]>(
        `SELECT $4::text AS "KIND", name AS "NAME", index + 1 AS "PLACE", round(metres::numeric, 1)::float8 AS "METRES",
          ${asGeoJson('way', 3)} AS way, ${asGeoJson('ST_EndPoint(way)', 3)} AS end
        FROM (SELECT index, name, way, ${lengthOf('way')} AS metres FROM ${shapes} AS places,
          LATERAL (SELECT ${nameSql(featureType, 'thing')} AS name, ST_ShortestLine(places.shape, thing.shape) AS way
            FROM ${quote(featureType.table.name)} AS thing ORDER BY thing.shape <-> places.shape LIMIT $5::int) AS nearest) AS found
        WHERE metres <= $6::float8 ORDER BY index, metres`,
        [...places, reference.srid, kind, maxPerType, maxDistance],
      )
      if (!found.length) run.warn(`No ${kind.toLowerCase()} were found within this distance.`)
      for (const row of found) rows.push(row)
    }
    rows.sort((a, b) => a.PLACE - b.PLACE || a.METRES - b.METRES)
    const withShape = (column?: 'way' | 'end') =>
      rows.map(({ way, end, ...row }) => (column ? { ...row, shape: { way, end }[column] } : row))
    return {
      Ways: featuresFrom(withShape('way'), 'corvaneGeometryPolyline', reference, fields),
      Nearest: featuresFrom(withShape('end'), 'corvaneGeometryPoint', reference, fields),
      Distances: tableFrom(withShape(), fields),
    }
  },
})
