import cities from '../../database/tables/cities'
import inSlices, { writeCost } from '../../layers/inSlices'
import metersOf from '../metersOf'
import { fieldsOf, idsWithin, outputReference, tableFrom } from '../shapes'
import task from '../Task'

const fields = fieldsOf(
  { NAME: 'Name', COUNTRY: 'Country', REGION: 'Region code', KIND: 'Type' },
  { POPULATION: 'Population' },
)
const domain = cities.fields.find(({ name }) => name === 'KIND')!.domain!
const kinds = new Map(
  domain.type === 'codedValue' ? domain.codedValues.map(({ name, code }) => [name, String(code)]) : [],
)
const sortColumns: Record<string, string> = { Population: 'POPULATION', Name: 'NAME', Country: 'COUNTRY' }

export default task({
  label: 'Select Cities',
  description: 'Lists the cities of the world that meet your conditions, up to all 135,000 of them.',
  allowsGet: true,
  inputs: {
    Kinds: {
      label: 'Types',
      dataType: 'GPMultiValue:GPString',
      category: 'Which',
      choices: [...kinds.keys()],
      optional: true,
    },
    Population_From: { label: 'Population from', dataType: 'GPLong', category: 'Which', optional: true },
    Population_To: { label: 'Population up to', dataType: 'GPLong', category: 'Which', optional: true },
    Name_Begins: { label: 'Name begins with', dataType: 'GPString', category: 'Which', optional: true },
    Name_Contains: { label: 'Name contains', dataType: 'GPString', category: 'Which', optional: true },
    Names: { label: 'Names', dataType: 'GPMultiValue:GPString', category: 'Which', optional: true },
    Without_Names: {
      label: 'Names to exclude',
      dataType: 'GPMultiValue:GPString',
      category: 'Which',
      optional: true,
    },
    Country_Codes: {
      label: 'Country codes',
      dataType: 'GPMultiValue:GPString',
      description: 'Two letters each, for example US.',
      category: 'Where',
      optional: true,
    },
    Region_Codes: {
      label: 'Region codes',
      dataType: 'GPMultiValue:GPString',
      category: 'Where',
      optional: true,
    },
    South: { label: 'Latitude from', dataType: 'GPDouble', category: 'Where', value: -90 },
    North: { label: 'Latitude up to', dataType: 'GPDouble', category: 'Where', value: 90 },
    West: { label: 'Longitude from', dataType: 'GPDouble', category: 'Where', value: -180 },
    East: { label: 'Longitude up to', dataType: 'GPDouble', category: 'Where', value: 180 },
    Area: {
      label: 'Area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      category: 'Where',
      optional: true,
    },
    Near: {
      label: 'Near these locations',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      category: 'Where',
      optional: true,
    },
    Distance: {
      label: 'Distance',
      dataType: 'GPLinearUnit',
      category: 'Where',
      value: { distance: 100, units: 'corvaneKilometers' },
    },
    Order: {
      label: 'Sort by',
      dataType: 'GPString',
      category: 'List',
      value: 'Population',
      choices: Object.keys(sortColumns),
    },
    Descending: { label: 'Descending order', dataType: 'GPBoolean', category: 'List', value: true },
    Most: { label: 'Maximum number', dataType: 'GPLong', category: 'List', value: 150_000 },
    With_Table: { label: 'Also return a table', dataType: 'GPBoolean', category: 'List', value: false },
  },
  outputs: {
    Cities: {
      label: 'Cities',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPoint',
      fields,
    },
    List: { label: 'List', dataType: 'GPRecordSet', fields },
    Count: { label: 'Number of cities', dataType: 'GPLong' },
  },
  async run(values, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const parameters: unknown[] = []
    const conditions: string[] = []
    const addCondition = (value: unknown, condition: (parameter: string) => string) => {
      if (value == null || value === '' || (Array.isArray(value) && !value.length)) return
      parameters.push(value)
      conditions.push(condition(`$${parameters.length}`))
    }
    const area = values.Area?.features.length ? values.Area : undefined
    const near = values.Near?.features.length ? values.Near : undefined
    const distance = metersOf(values.Distance, { min: 1, max: 2_000_000 })
    const matchingIds = [
      area && (await idsWithin(run, 'cities', [area, 'Area'])),
      near && (await idsWithin(run, 'cities', [near, 'Near'], distance)),
    ]
    for (const ids of matchingIds) {
      if (!ids) continue
      parameters.push(ids)
      conditions.push(`"OBJECTID" = ANY($${parameters.length}::int[])`)
    }
    const normalize = (list?: string[]) => list?.map((text) => text.trim().toLowerCase())
    addCondition(
      values.Kinds?.map((name) => kinds.get(name)),
      (p) => `"KIND" = ANY(${p}::text[])`,
    )
    addCondition(values.Population_From, (p) => `"POPULATION" >= ${p}::float8`)
    addCondition(values.Population_To, (p) => `"POPULATION" <= ${p}::float8`)
    addCondition(values.Name_Begins, (p) => `starts_with(lower("NAME"), lower(${p}::text))`)
    addCondition(values.Name_Contains, (p) => `strpos(lower("NAME"), lower(${p}::text)) > 0`)
    addCondition(normalize(values.Names), (p) => `lower("NAME") = ANY(${p}::text[])`)
    addCondition(normalize(values.Without_Names), (p) => `lower("NAME") <> ALL(${p}::text[])`)
    addCondition(normalize(values.Country_Codes), (p) => `lower("COUNTRY") = ANY(${p}::text[])`)
    addCondition(normalize(values.Region_Codes), (p) => `lower("REGION") = ANY(${p}::text[])`)
    addCondition(values.South, (p) => `latitude >= ${p}::float8`)
    addCondition(values.North, (p) => `latitude <= ${p}::float8`)
    addCondition(values.West, (p) => `longitude >= ${p}::float8`)
    addCondition(values.East, (p) => `longitude <= ${p}::float8`)
    run.signal.throwIfAborted()
    run.info(`Searching all cities.`)
    const matches = await inSlices(database, 'cities', writeCost, (first, last) =>
      database.query<{ x: number; y: number } & Record<string, string | number | null>>(
        `SELECT "NAME", "COUNTRY_NAME" AS "COUNTRY", "REGION", "KIND", "POPULATION", ST_X(point) AS x, ST_Y(point) AS y
        FROM (SELECT *, ST_X(degrees) AS longitude, ST_Y(degrees) AS latitude,
            ST_Transform(shape, $${parameters.length + 1}::int) AS point
          FROM (SELECT *, ST_Transform(shape, 4326) AS degrees FROM cities
            WHERE "OBJECTID" BETWEEN $${parameters.length + 2}::int AND $${parameters.length + 3}::int) AS cities) AS cities
        WHERE ${conditions.join(' AND ')} ORDER BY "OBJECTID"`,
        [...parameters, reference.srid, first, last],
      ),
    )
    const [sortColumn, direction] = [sortColumns[values.Order], values.Descending ? -1 : 1]
    matches.sort(({ [sortColumn]: a }, { [sortColumn]: b }) => {
      if (a === b) return 0
      return a !== null && (b === null || a < b === direction > 0) ? -1 : 1
    })
    const rows = matches.slice(0, Math.max(0, values.Most))
    const names = new Map([...kinds].map(([name, code]) => [code, name]))
    const records = rows.map(({ x, y, ...row }) => ({
      geometry: { x, y },
      attributes: { ...row, KIND: names.get((row as { KIND?: string }).KIND ?? '') ?? null },
    }))
    return {
      Cities: {
        geometryType: 'corvaneGeometryPoint',
        spatialReference: reference.json,
        fields,
        features: records,
      },
      List: tableFrom(values.With_Table ? records.map(({ attributes }) => attributes) : [], fields),
      Count: rows.length,
    }
  },
})
