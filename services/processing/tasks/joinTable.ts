import { fieldOf } from '../../../rules/fields/getCodedValueName'
import { quote } from '../../database/columns'
import type { FileLayer } from '../../formats/FileLayer'
import inSlices from '../../layers/inSlices'
import { checkResponseSize } from '../../requests/writeJson'
import ServiceFault from '../../ServiceFault'
import Pause from '../../turns/Pause'
import { asGeoJson, featuresFrom, fieldsOf, idsWithin, outputReference, tableFrom } from '../shapes'
import task, { type Run } from '../Task'

/** Places that rows can be joined to: a table, and the field that identifies its records. */
const targets: Record<string, [table: string, field: string]> = {
  'Parcels by their number': ['parcels', 'PARCEL_NO'],
  'Parcels by their address': ['parcels', 'ADDRESS'],
  'Buildings by their number': ['buildings', 'BUILDING_NO'],
  'Districts by their name': ['districts', 'NAME'],
  'Countries by their name': ['countries', 'NAME'],
  'Countries by their code': ['countries', 'CODE'],
}

type Row = FileLayer['features'][number]['attributes']

export default task({
  label: 'Put a Table on the Map',
  description:
    'Joins the rows of a table to the places they refer to, such as fees to parcels or budgets to districts.',
  inputs: {
    Table: {
      label: 'Table',
      dataType: 'GPDataFile',
      description: 'A CSV file, a GeoJSON file or a zipped shapefile.',
      category: 'Table',
      optional: true,
    },
    Rows: {
      label: 'Rows',
      dataType: 'GPRecordSet',
      description: 'Records to use instead of a file.',
      category: 'Table',
      optional: true,
    },
    Column: {
      label: 'Column with the place',
      dataType: 'GPString',
      description: 'If you leave this empty, the best matching column is used.',
      category: 'Table',
      optional: true,
    },
    Places: {
      label: 'Places',
      dataType: 'GPString',
      category: 'Places',
      value: 'Parcels by their number',
      choices: Object.keys(targets),
    },
    Area: {
      label: 'Limit to this area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      category: 'Places',
      optional: true,
    },
    Keep_All: {
      label: 'Include places without a row',
      dataType: 'GPBoolean',
      category: 'Places',
      value: false,
    },
  },
  outputs: {
    Joined: {
      label: 'Places with table data',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
      fields: fieldsOf({ PLACE: 'Place' }),
    },
    Left_Over: { label: 'Rows without a place', dataType: 'GPRecordSet' },
    Count: { label: 'Number of matched rows', dataType: 'GPLong' },
  },
  async run({ Table, Rows, Column, Places, Area, Keep_All }, run) {
    const { database } = run.context
    const reference = await outputReference(run)
    const { fields, features } = await readTable(run, Table, Rows?.features)
    const rows = features.map(({ attributes }) => attributes)
    run.info(`The table has ${rows.length.toLocaleString('en')} rows and ${fields.length} columns.`)
    const [table, field] = targets[Places]
    const key = `lower(trim(${quote(field)}::text))`
    const existingKeys = new Set(
      (await database.query<{ key: string }>(`SELECT ${key} AS key FROM ${quote(table)}`)).map(
        ({ key }) => key,
      ),
    )
    const column = await findKeyColumn(
      fields.map(({ name }) => name),
      rows,
      existingKeys,
      Column,
    )
    run.info(`Matching places by the column "${column}".`)
    run.signal.throwIfAborted()
    const rowsByKey = new Map<string, Row[]>()
    const unmatchedRows: Row[] = []
    for (const row of rows) {
      const placeKey = keyOf(row[column])
      if (!existingKeys.has(placeKey)) unmatchedRows.push(row)
      else if (rowsByKey.has(placeKey)) rowsByKey.get(placeKey)!.push(row)
      else rowsByKey.set(placeKey, [row])
    }
    const areaIds = Area?.features.length ? await idsWithin(run, table, [Area, 'Area']) : null
    const matches = await inSlices(database, table, 0, (first, last) =>
      database.query<{ key: string; PLACE: string; shape: string }>(
        `SELECT ${key} AS key, ${quote(field)}::text AS "PLACE", ${asGeoJson('shape', 3)} AS shape FROM ${quote(table)}
        WHERE ($1::text[] IS NULL OR ${key} = ANY($1)) AND ($2::int[] IS NULL OR "OBJECTID" = ANY($2))
        AND "OBJECTID" BETWEEN $4::int AND $5::int`,
        [Keep_All ? null : [...rowsByKey.keys()], areaIds, reference.srid, first, last],
      ),
    )
    matches.sort((a, b) => (a.PLACE < b.PLACE ? -1 : 1))
    const matchedKeys = new Set(matches.map(({ key }) => key))
    // Each place is repeated for every matching row, with its whole shape.
    const minRowLength = 8 * fields.length
    checkResponseSize(
      matches.reduce(
        (sum, { key, shape }) => sum + (rowsByKey.get(key)?.length ?? 1) * (shape.length + minRowLength),
        0,
      ),
    )
    const usedNames = ['PLACE', 'shape']
    const outputFields = fields.map((field) => {
      let { name } = field
      for (let number = 1; isIn(usedNames, name); number++) name = `${field.name}_${number}`
      usedNames.push(name)
      return { ...field, name }
    })
    const joined = matches.flatMap(({ key, PLACE, shape }) =>
      (rowsByKey.get(key) ?? [undefined]).map((row) => ({
        ...Object.fromEntries(
          outputFields.map(({ name }, index) => [name, row?.[fields[index].name] ?? null]),
        ),
        PLACE,
        shape,
      })),
    )
    if (unmatchedRows.length)
      run.warn(`Rows without a matching place: ${unmatchedRows.length.toLocaleString('en')}.`)
    return {
      Joined: featuresFrom(joined, 'corvaneGeometryPolygon', reference, [
        ...fieldsOf({ PLACE: 'Place' }),
        ...outputFields,
      ]),
      Left_Over: tableFrom(unmatchedRows, fields),
      // Several places can have the same key, such as two parts of a country.
      Count: rows.filter((row) => matchedKeys.has(keyOf(row[column]))).length,
    }
  },
})

async function readTable(
  run: Run,
  file: { url?: string; itemID?: string } | undefined,
  records: { attributes?: object }[] = [],
): Promise<FileLayer> {
  const layers = file ? await run.readLayers(file) : []
  if (layers.length === 1) return layers[0]
  if (!file && !records.length) throw new ServiceFault(400, 'Select a file or add some rows.')
  // A file has a layer for each geometry type, but its rows form a single table.
  const rows = file ? layers.flatMap(({ features }) => features) : records
  const features = rows.map(({ attributes }) => ({ geometry: null, attributes: { ...attributes } }))
  return (await run.convertRecords('The table', features))[0]
}

function isIn(names: string[], name: string): boolean {
  return names.some((other) => other.toLowerCase() === name.toLowerCase())
}

async function findKeyColumn(
  columns: string[],
  rows: Row[],
  existingKeys: Set<string>,
  requested?: string,
): Promise<string> {
  if (requested) {
    const names = columns.map((name) => ({ name }))
    const column = fieldOf(names, requested) ?? fieldOf(names, requested.trim())
    if (column) return column.name
    throw new ServiceFault(400, `The table has no column "${requested}".`, [`It has ${columns.join(', ')}.`])
  }
  const pause = new Pause()
  let [best, maxCount] = ['', 0]
  for (const column of columns) {
    const count = rows.reduce((count, row) => count + Number(existingKeys.has(keyOf(row[column]))), 0)
    if (count > maxCount) [best, maxCount] = [column, count]
    if (pause.isDue) await pause.take()
  }
  if (maxCount) return best
  throw new ServiceFault(400, 'No column of the table matches any of these places.')
}

function keyOf(value: string | number | null): string {
  return String(value ?? '')
    .trim()
    .toLowerCase()
}
