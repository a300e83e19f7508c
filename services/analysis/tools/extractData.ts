import { promisify } from 'node:util'
import { type AsyncZippable, zip } from 'fflate'
import Papa from 'papaparse'
import { formula } from '../../../rules/texts/formula'
import { type GeometryJson, toGeoJson } from '../../geometry/json'
import task from '../../processing/Task'
import type AnalysisTable from '../AnalysisTable'
import { columnsIn, dataFields, sourceIdField } from '../fields'
import { coveredPartOf, dimensionOf, lateral, piecesOf, requireAreas } from '../places'
import { basicPrivileges } from '../privileges'
import { itemFor, readFeatures } from '../results'
import { commonInputs, layer, layers, runInWorkspace } from '../tool'
import type Workspace from '../Workspace'

const compress = promisify<AsyncZippable, Uint8Array>(zip)

interface Feature {
  geometry?: GeometryJson
  attributes: Record<string, string | number | null>
}

interface Format {
  extension: string
  type: string
  itemType: string
  write(features: Feature[], table: AnalysisTable, isFirst: boolean): string
  /** Joins the texts that `write` has returned into one file. */
  join(texts: string[]): string
}

const formats: Record<string, Format> = {
  CSV: {
    extension: 'csv',
    type: 'text/csv',
    itemType: 'CSV',
    write: writeCsv,
    // Without a byte order mark, spreadsheets don't recognize UTF-8.
    join: (texts) => `\uFEFF${texts.join('\r\n')}`,
  },
  GeoJSON: {
    extension: 'geojson',
    type: 'application/geo+json',
    itemType: 'GeoJson',
    write: writeGeoJson,
    join: (texts) => `{"type":"FeatureCollection","features":[${texts}]}`,
  },
}

export default task({
  label: 'Extract Data',
  description:
    'Saves the records of layers to a file, for the whole map or for some areas. Several layers are put in a zip file.',
  privileges: basicPrivileges,
  inputs: {
    inputLayers: layers('Layers'),
    extent: { ...layer('Limit to these areas'), optional: true },
    clip: { label: 'Clip features to these areas', dataType: 'GPBoolean', value: false },
    dataFormat: { label: 'File format', dataType: 'GPString', value: 'CSV', choices: Object.keys(formats) },
    ...commonInputs,
  },
  outputs: { contentID: { label: 'File', dataType: 'GPString' } },
  run: ({ inputLayers, extent, clip, dataFormat, context, outputName }, run) =>
    runInWorkspace(run, context, async (workspace) => {
      if (outputName) await itemFor(workspace, outputName)
      const bounds = extent ? await workspace.read(extent, 'extent') : undefined
      if (bounds) requireAreas(bounds)
      const pieces = bounds && (await piecesOf(workspace, bounds))
      const { extension, type, itemType, write, join } = formats[dataFormat]
      const files: Record<string, Uint8Array> = {}
      for (const text of inputLayers) {
        const source = await workspace.read(text, 'inputLayers')
        const table = pieces ? await selectWithin(workspace, source, pieces, clip) : source
        const names = sourceNamesOf(table)
        const fields = table.fields.map((field, index) => ({ ...field, name: names[index] }))
        // Files contain degrees.
        const texts: string[] = []
        await readFeatures<Feature>(workspace, table, '4326', (features, isFirst) => {
          const records = features.map((feature) => toSource(feature, table, names))
          texts.push(write(records, { ...table, fields }, isFirst))
        })
        const baseName = table.name.replace(/[^\p{L}\p{N} -]+/gu, '_')
        let name = `${baseName}.${extension}`
        for (let number = 2; name in files; number++) name = `${baseName} ${number}.${extension}`
        files[name] = Buffer.from(join(texts))
      }
      const [[firstName, data], ...others] = Object.entries(files)
      const file = others.length
        ? { name: 'Layers.zip', type: 'application/zip', data: Buffer.from(await compress(files)) }
        : { name: firstName, type, data: Buffer.from(data) }
      run.signal.throwIfAborted()
      const url = await run.storeFile(file)
      if (!outputName) return { contentID: { url } }
      const item = await itemFor(workspace, outputName)
      const typeKeywords = ['Data', itemType, ...(others.length ? ['Collection'] : [])]
      const properties = { type: others.length ? `${itemType} Collection` : itemType, typeKeywords }
      await run.context.items.put({ ...item, ...properties, name: file.name, dataType: file.type }, file.data)
      return { contentID: { itemId: item.id, url } }
    }),
})

/** The names of the fields in the layer. The ID comes first, and gets a number if there is another "OBJECTID". */
function sourceNamesOf({ fields }: AnalysisTable): string[] {
  const [, ...names] = fields.map(({ name, sourceName = name }) => sourceName)
  let idName = 'OBJECTID'
  for (let number = 1; names.some((name) => name.toUpperCase() === idName); number++)
    idName = `OBJECTID_${number}`
  return [idName, ...names]
}

/** The record with these names, and with the ID that users know it by, not the one in the temporary table. */
function toSource({ geometry, attributes }: Feature, { fields }: AnalysisTable, names: string[]): Feature {
  const [key, ...values] = fields.map(({ name }) => attributes[name])
  const id = values.pop() ?? key
  return { geometry, attributes: Object.fromEntries([id, ...values].map((value, i) => [names[i], value])) }
}

/** The records within some areas, whole or clipped. */
function selectWithin(
  workspace: Workspace,
  input: AnalysisTable,
  pieces: AnalysisTable,
  clip: boolean,
): Promise<AnalysisTable> {
  const { name, geometryType } = input
  const fields = [...dataFields(input), sourceIdField]
  return workspace.createTable({
    name,
    geometryType,
    fields,
    from: input,
    select: () =>
      `SELECT ${clip ? 'common' : 'part.shape'}${columnsIn('part', fields)} FROM part, ${lateral(coveredPartOf(pieces, dimensionOf(input)), 'common')}
      WHERE NOT ST_IsEmpty(common) ORDER BY "OBJECTID"`,
  })
}

/** Points have two columns for their coordinates, and dates are written in a readable form. */
function writeCsv(features: Feature[], { fields, geometryType }: AnalysisTable, isFirst: boolean): string {
  const arePoints = geometryType === 'corvaneGeometryPoint'
  const dateFields = fields.filter(({ type }) => type === 'corvaneFieldTypeDate').map(({ name }) => name)
  return Papa.unparse(
    features.map(({ attributes, geometry }) => {
      const { x = null, y = null } = (geometry ?? {}) as { x?: number; y?: number }
      const record = { ...attributes }
      for (const name of dateFields)
        if (record[name] != null) record[name] = new Date(record[name]).toISOString()
      // The first record defines the columns for all, even if it has no location.
      return arePoints ? { ...record, LONGITUDE: x, LATITUDE: y } : record
    }),
    { escapeFormulae: formula, header: isFirst },
  )
}

function writeGeoJson(features: Feature[]): string {
  const texts = features.map(({ attributes, geometry }) =>
    JSON.stringify({
      type: 'Feature',
      geometry: geometry ? toGeoJson(geometry) : null,
      properties: attributes,
    }),
  )
  return texts.join()
}
