import { fill, simple } from '../../catalog/symbols'
import { quote } from '../../database/columns'
import buffer from '../../geometry/buffer'
import type { GeometryJson } from '../../geometry/json'
import inSlices from '../../layers/inSlices'
import type { Renderer } from '../../maps/drawing/types'
import ServiceFault from '../../ServiceFault'
import featureTypes, { featureTypeNames, nameSql } from '../featureTypes'
import metersOf from '../metersOf'
import {
  asGeoJson,
  featuresFrom,
  fieldsOf,
  locatedFeatures,
  outputReference,
  referenceJsonOf,
  shapeParameters,
  shapes,
  tableFrom,
} from '../shapes'
import task from '../Task'

const maxFeatures = 20_000
/** Kilometers or hectares. Anything smaller is a rounding error. */
const minAmount = 1e-5
const summaryFields = fieldsOf(
  { KIND: 'Type', UNIT: 'Unit' },
  { NUMBER: 'Count', AMOUNT: 'Length or area', PER_HECTARE: 'Count per hectare' },
)
const foundFields = fieldsOf({ KIND: 'Type', NAME: 'Name' })
const amountSql = {
  km: 'ST_Length(ST_Transform(part, 4326)::geography) / 1000',
  ha: 'ST_Area(ST_Transform(part, 4326)::geography) / 10000',
}

export default task({
  label: 'Summarize Nearby Features',
  description: 'Summarizes what is in and around an area of the sample town.',
  allowsGet: true,
  inputs: {
    Area: {
      label: 'Area',
      dataType: 'GPFeatureRecordSetLayer',
      description: 'The area to search. You can also use points and lines.',
      geometryType: 'corvaneGeometryPolygon',
    },
    Distance: {
      label: 'Distance around it',
      dataType: 'GPLinearUnit',
      description: 'Up to 5 km.',
      value: { distance: 100, units: 'corvaneMeters' },
    },
    Kinds: {
      label: 'What to count',
      dataType: 'GPMultiValue:GPString',
      value: ['Buildings', 'Streets', 'Trees'],
      choices: featureTypeNames,
    },
    Since: {
      label: 'Collisions since',
      dataType: 'GPDate',
      description: 'Earlier collisions aren’t counted.',
      optional: true,
    },
  },
  outputs: {
    Found: {
      label: 'Features found',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields: foundFields,
    },
    Reach: {
      label: 'Search area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      fields: fieldsOf({}, { HECTARES: 'Hectares' }),
      renderer: simple(fill([60, 110, 190, 50], [60, 110, 190, 255], 1)) as Renderer,
    },
    Summary: { label: 'Summary', dataType: 'GPRecordSet', fields: summaryFields },
  },
  async run({ Area, Distance, Kinds, Since }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const inputGeometries = locatedFeatures(Area).map(({ geometry }) => geometry)
    if (!inputGeometries.length) throw new ServiceFault(400, 'Draw or select an area.')
    const hasOnlyPolygons = inputGeometries.every((geometry) => 'rings' in geometry)
    const distance = metersOf(Distance, { min: hasOnlyPolygons ? 0 : 1, max: 5000 })
    const { geometries } = (await buffer(database, {
      geometries: JSON.stringify({ geometries: inputGeometries }),
      inSR: referenceJsonOf(Area),
      outSR: '102100',
      distances: String(distance),
      unit: '9001',
      unionResults: 'true',
    })) as { geometries: GeometryJson[] }
    const searchArea = await shapeParameters(database, { features: [{ geometry: geometries[0] }] }, 'Area')
    const [area] = await database.query<{ HECTARES: number }>(
      `SELECT ${amountSql.ha} AS "HECTARES", ${asGeoJson('part', 3)} AS shape FROM (SELECT shape AS part FROM ${shapes} AS shapes) AS search_area`,
      [...searchArea, reference.srid],
    )
    const summary = []
    const found = []
    for (const kind of new Set(Kinds)) {
      run.signal.throwIfAborted()
      run.info(`Finding ${kind.toLowerCase()}.`)
      const featureType = featureTypes[kind]
      const matches = await inSlices(
        database,
        featureType.table.name,
        searchArea[0].length / 200,
        (first, last) => {
          run.signal.throwIfAborted()
          return database.query<{ amount: number; NAME: string; shape: string }>(
            `SELECT ${featureType.unit ? amountSql[featureType.unit] : '0'} AS amount, $5::text AS "KIND", name AS "NAME",
            ${asGeoJson('ST_PointOnSurface(part)', 3)} AS shape
          FROM (SELECT ${nameSql(featureType, 'feature')} AS name,
              ${featureType.unit ? 'ST_Intersection(feature.shape, search_area.shape)' : 'feature.shape'} AS part
            FROM ${quote(featureType.table.name)} AS feature, ${shapes} AS search_area
            WHERE ST_Intersects(feature.shape, search_area.shape)
            AND feature."OBJECTID" BETWEEN $6::int AND $7::int
            AND ($4::float8 IS NULL OR ${featureType.dateField ? `feature.${quote(featureType.dateField)} >= to_timestamp($4 / 1000) AT TIME ZONE 'UTC'` : 'true'})) AS found`,
            [...searchArea, reference.srid, Since ?? null, kind, first, last],
          )
        },
      )
      // Leave out neighboring features that only touch the area.
      const rows = featureType.unit ? matches.filter(({ amount }) => amount > minAmount) : matches
      summary.push({
        KIND: kind,
        UNIT: featureType.unit ?? '',
        NUMBER: rows.length,
        AMOUNT: featureType.unit ? round(rows.reduce((sum, { amount }) => sum + amount, 0)) : null,
        PER_HECTARE: round(rows.length / area.HECTARES),
      })
      for (const { amount: _, ...row } of rows) found.push(row)
    }
    if (found.length > maxFeatures)
      run.warn(`Only ${maxFeatures} of ${found.length} features are shown, but all are counted.`)
    return {
      Reach: featuresFrom(
        [{ ...area, HECTARES: round(area.HECTARES) }],
        'corvaneGeometryPolygon',
        reference,
        fieldsOf({}, { HECTARES: 'Hectares' }),
      ),
      Found: featuresFrom(found.slice(0, maxFeatures), 'corvaneGeometryPoint', reference, foundFields),
      Summary: tableFrom(summary, summaryFields),
    }
  },
})

function round(value: number): number {
  return Number(value.toPrecision(4))
}
