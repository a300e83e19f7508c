import { promisify } from 'node:util'
import { type AsyncZippable, zip } from 'fflate'
import Papa from 'papaparse'
import { formula } from '../../../rules/texts/formula'
import { type GeometryJson, toGeoJson } from '../../geometry/json'
import task from '../../processing/Task'
import { columnsIn, dataFields } from '../fields'
import { coverOf, dimensionOf, lateral, needAreas, piecesOf } from '../places'
import { itemFor, readFeatures } from '../results'
import { basicPrivileges } from '../rights'
import type Sheet from '../Sheet'
import { common, inWorkspace, layer, layers } from '../tool'
import type Workspace from '../Workspace'

const compress = promisify<AsyncZippable, Uint8Array>(zip)

interface Feature {
  geometry?: GeometryJson
  attributes: Record<string, string | number | null>
}

interface Format {
  ending: string
  type: string
  item: string
  write(features: Feature[], sheet: Sheet, isFirst: boolean): string
  /** Joins the texts that `write` has returned into one file. */
  join(texts: string[]): string
}

const formats: Record<string, Format> = {
  CSV: {
    ending: 'csv',
    type: 'text/csv',
    item: 'CSV',
    write: writeCsv,
    // Without a byte order mark, spreadsheets don't recognize UTF-8.
    join: (texts) => `\uFEFF${texts.join('\r\n')}`,
  },
  GeoJSON: {
    ending: 'geojson',
    type: 'application/geo+json',
    item: 'GeoJson',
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
    ...common,
  },
  outputs: { contentID: { label: 'File', dataType: 'GPString' } },
  run: ({ inputLayers, extent, clip, dataFormat, context, outputName }, run) =>
    inWorkspace(run, context, async (work) => {
      if (outputName) await itemFor(work, outputName)
      const bounds = extent ? await work.read(extent, 'extent') : undefined
      if (bounds) needAreas(bounds)
      const pieces = bounds && (await piecesOf(work, bounds))
      const { ending, type, item: kind, write, join } = formats[dataFormat]
      const files: Record<string, Uint8Array> = {}
      for (const text of inputLayers) {
        const given = await work.read(text, 'inputLayers')
        const sheet = await work.finish(pieces ? await within(work, given, pieces, clip) : given)
        // Files contain degrees.
        const texts: string[] = []
        await readFeatures<Feature>(work, sheet, '4326', (some, isFirst) =>
          texts.push(write(some, sheet, isFirst)),
        )
        const plain = sheet.name.replace(/[^\p{L}\p{N} -]+/gu, '_')
        let name = `${plain}.${ending}`
        for (let number = 2; name in files; number++) name = `${plain} ${number}.${ending}`
        files[name] = Buffer.from(join(texts))
      }
      const [[only, data], ...more] = Object.entries(files)
      const file = more.length
        ? { name: 'Layers.zip', type: 'application/zip', data: Buffer.from(await compress(files)) }
        : { name: only, type, data: Buffer.from(data) }
      run.signal.throwIfAborted()
      const url = await run.keep(file)
      if (!outputName) return { contentID: { url } }
      const item = await itemFor(work, outputName)
      const typeKeywords = ['Data', kind, ...(more.length ? ['Collection'] : [])]
      const described = { type: more.length ? `${kind} Collection` : kind, typeKeywords }
      await run.context.items.put({ ...item, ...described, name: file.name, dataType: file.type }, file.data)
      return { contentID: { itemId: item.id, url } }
    }),
})

/** The records within some areas, whole or clipped. */
function within(work: Workspace, sheet: Sheet, pieces: Sheet, clip: boolean): Promise<Sheet> {
  const { name, geometryType } = sheet
  const fields = dataFields(sheet)
  return work.make({
    name,
    geometryType,
    fields,
    from: sheet,
    select: () =>
      `SELECT ${clip ? 'common' : 'part.shape'}${columnsIn('part', fields)} FROM part, ${lateral(coverOf(pieces, dimensionOf(sheet)), 'common')}
      WHERE NOT ST_IsEmpty(common) ORDER BY "OBJECTID"`,
  })
}

/** Points have two columns for their coordinates, and dates are written in a readable form. */
function writeCsv(features: Feature[], { fields, geometryType }: Sheet, isFirst: boolean): string {
  const arePoints = geometryType === 'corvaneGeometryPoint'
  const moments = fields.filter(({ type }) => type === 'corvaneFieldTypeDate').map(({ name }) => name)
  return Papa.unparse(
    features.map(({ attributes, geometry }) => {
      const { x = null, y = null } = (geometry ?? {}) as { x?: number; y?: number }
      const record = { ...attributes }
      for (const name of moments)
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
