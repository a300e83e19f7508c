import { fill, simple } from '../../catalog/symbols'
import { quote } from '../../database/columns'
import buffer from '../../geometry/buffer'
import type { GeometryJson } from '../../geometry/json'
import inSlices from '../../layers/inSlices'
import type { Renderer } from '../../maps/drawing/types'
import ServiceFault from '../../ServiceFault'
import metresOf from '../metresOf'
import {
  asGeoJson,
  featuresFrom,
  fieldsOf,
  placedIn,
  shapes,
  shapesIn,
  systemOf,
  tableFrom,
  wantedReference,
} from '../shapes'
import task from '../Task'
import things, { nameIn, thingNames } from '../townThings'

const mostFound = 20_000
/** Kilometers or hectares. Anything smaller is a rounding error. */
const least = 1e-5
const summaryFields = fieldsOf(
  { KIND: 'Type', UNIT: 'Unit' },
  { NUMBER: 'Count', AMOUNT: 'Length or area', PER_HECTARE: 'Count per hectare' },
)
const foundFields = fieldsOf({ KIND: 'Type', NAME: 'Name' })
const amounts = {
  km: 'ST_Length(ST_Transform(part, 4326)::geography) / 1000',
  ha: 'ST_Area(ST_Transform(part, 4326)::geography) / 10000',
}

export default task({
  label: 'Summarize Nearby Features',
  description: 'Summarizes what is in and around an area of the sample town.',
  isQuestion: true,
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
      choices: thingNames,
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
    const reference = await wantedReference(run)
    const places = placedIn(Area).map(({ geometry }) => geometry)
    if (!places.length) throw new ServiceFault(400, 'Draw or select an area.')
    const isAreal = places.every((geometry) => 'rings' in geometry)
    const distance = metresOf(Distance, { least: isAreal ? 0 : 1, most: 5000 })
    const { geometries } = (await buffer(database, {
      geometries: JSON.stringify({ geometries: places }),
      inSR: systemOf(Area),
      outSR: '102100',
      distances: String(distance),
      unit: '9001',
      unionResults: 'true',
    })) as { geometries: GeometryJson[] }
    const reach = await shapesIn(database, { features: [{ geometry: geometries[0] }] }, 'Area')
    const [area] = await database.query<{ HECTARES: number }>(
      `SELECT ${amounts.ha} AS "HECTARES", ${asGeoJson('part', 3)} AS shape FROM (SELECT shape AS part FROM ${shapes} AS reach) AS reach`,
      [...reach, reference.srid],
    )
    const summary = []
    const found = []
    for (const kind of new Set(Kinds)) {
      run.signal.throwIfAborted()
      run.say(`Finding ${kind.toLowerCase()}.`)
      const thing = things[kind]
      const met = await inSlices(database, thing.table.name, reach[0].length / 200, (first, last) => {
        run.signal.throwIfAborted()
        return database.query<{ amount: number; NAME: string; shape: string }>(
          `SELECT ${thing.unit ? amounts[thing.unit] : '0'} AS amount, $5::text AS "KIND", name AS "NAME",
            ${asGeoJson('ST_PointOnSurface(part)', 3)} AS shape
          FROM (SELECT ${nameIn(thing, 'thing')} AS name, ${thing.unit ? 'ST_Intersection(thing.shape, reach.shape)' : 'thing.shape'} AS part
            FROM ${quote(thing.table.name)} AS thing, ${shapes} AS reach WHERE ST_Intersects(thing.shape, reach.shape)
            AND thing."OBJECTID" BETWEEN $6::int AND $7::int
            AND ($4::float8 IS NULL OR ${thing.date ? `thing.${quote(thing.date)} >= to_timestamp($4 / 1000) AT TIME ZONE 'UTC'` : 'true'})) AS found`,
          [...reach, reference.srid, Since ?? null, kind, first, last],
        )
      })
      // Neighboring features only touch the area.
      const rows = thing.unit ? met.filter(({ amount }) => amount > least) : met
      summary.push({
        KIND: kind,
        UNIT: thing.unit ?? '',
        NUMBER: rows.length,
        AMOUNT: thing.unit ? round(rows.reduce((sum, { amount }) => sum + amount, 0)) : null,
        PER_HECTARE: round(rows.length / area.HECTARES),
      })
      for (const { amount: _, ...row } of rows) found.push(row)
    }
    if (found.length > mostFound)
      run.warn(`Only ${mostFound} of ${found.length} features are shown, but all are counted.`)
    return {
      Reach: featuresFrom(
        [{ ...area, HECTARES: round(area.HECTARES) }],
        'corvaneGeometryPolygon',
        reference,
        fieldsOf({}, { HECTARES: 'Hectares' }),
      ),
      Found: featuresFrom(found.slice(0, mostFound), 'corvaneGeometryPoint', reference, foundFields),
      Summary: tableFrom(summary, summaryFields),
    }
  },
})

function round(value: number): number {
  return Number(value.toPrecision(4))
}
