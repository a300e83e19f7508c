import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Field } from '../database/Table'
import type { Context } from '../Endpoints'
import { describeLayer } from '../layers/describe'
import extentsOf from '../layers/extentsOf'
import query from '../layers/query'
import { featureLayer, hostedUrl } from '../portal/content/WebMap'
import webMapOf from '../portal/content/webMapOf'
import { createItemDefaults, type Item, newId } from '../portal/Items'
import { onlineMapKeyword } from '../portal/itemParts'
import { checkResponseSize } from '../requests/writeJson'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import initialExtentOf from './initialExtentOf'
import { dimensionOf } from './places'
import Workspace, { isInUse, tablePrefix } from './Workspace'

type Results = [name: string, table: AnalysisTable][]

/** Results with more features should stay on the server. */
const maxReturned = 20_000

/** Results to return directly, each as a description and its features. */
export async function toCollections(workspace: Workspace, results: Results, outSR: string) {
  const collections: Record<string, object> = {}
  let size = 0
  for (const [name, table] of results) {
    if (table.count > maxReturned) {
      throw new ServiceFault(400, `"${table.name}" has ${table.count.toLocaleString('en')} features.`, [
        'Name the result to save it as a layer instead.',
      ])
    }
    const service = serviceOf('', [table])
    const extent = await extentsOf(workspace.database).getLayerExtent(service, table)
    const features: unknown[] = []
    const properties = await readFeatures(workspace, table, outSR, (batch, _, length) => {
      // Stop early, because thousands of detailed shapes can take up all memory.
      size += length
      checkResponseSize(size)
      features.push(...batch)
    })
    collections[name] = {
      layerDefinition: describeLayer(service, table, 'FeatureServer', extent),
      featureSet: { ...properties, features },
    }
  }
  return collections
}

/** Reads the features of a table in batches, in the form of a query response. Returns what applies to all of them. */
export async function readFeatures<Feature>(
  workspace: Workspace,
  table: AnalysisTable,
  outSR: string,
  addFeatures: (features: Feature[], isFirst: boolean, length: number) => void,
) {
  const service = { ...serviceOf('', [table]), maxRecordCount: table.count }
  let properties = {}
  await workspace.forEachBatch(table, async (begin, end) => {
    const where = `OBJECTID > ${begin} AND OBJECTID <= ${end}`
    const text = (await query(workspace.database, service, table, { outSR, outFields: '*', where })) as string
    const { geometryType, spatialReference, features } = JSON.parse(text)
    properties = { geometryType, spatialReference }
    addFeatures(features, !begin, text.length)
  })
  return properties
}

interface OutputName {
  serviceProperties?: { name?: string }
  itemProperties?: { itemId?: string; snippet?: string; description?: string; tags?: string[] }
}

/** Saves all results in one feature service, and creates its item. The first result refers to the item. */
export async function saveResults(workspace: Workspace, results: Results, item: Item) {
  const { context } = workspace.run
  const [[resultName, first]] = results
  // The first layer of a service is on top, so points come before areas, which would hide them.
  const tables = results.map(([, table]) => table).sort((a, b) => rankOf(a) - rankOf(b))
  const decimalPlaces = await findDecimalPlaces(workspace, tables)
  const service = serviceOf('', tables)
  const { xmin, ymin, xmax, ymax } = await extentsOf(workspace.database).getServiceExtent({
    ...service,
    wkid: 4326,
  })
  const initialExtent = await initialExtentOf(workspace.database, service)
  const target = new Workspace(workspace.run, context.database)
  let name: string
  try {
    const layers: AnalysisTable[] = []
    for (const table of tables) layers.push({ ...(await target.copy(table, workspace)), id: layers.length })
    name = await publish(context, { ...service, layers, initialExtent, item: item.id }, item.title)
    if (workspace.run.signal.aborted)
      await context.database.query('DELETE FROM kept_results WHERE item = $1', [item.id])
    workspace.run.signal.throwIfAborted()
    for (const layer of layers) target.keep(layer)
  } finally {
    await target.close()
  }
  const url = `${hostedUrl}/${encodeURIComponent(name)}/FeatureServer`
  const savedItem: Item = {
    ...item,
    type: 'Feature Service',
    typeKeywords: ['Data', 'Service', 'Feature Service', 'Hosted Service', onlineMapKeyword],
    url,
    extent: [
      [xmin, ymin],
      [xmax, ymax],
    ],
  }
  await context.items.put(savedItem, Buffer.from(JSON.stringify(mapOf(url, tables, decimalPlaces))))
  return { [resultName]: { itemId: item.id, layerInfo: { popupInfo: popupOf(first, decimalPlaces) } } }
}

function rankOf(table: AnalysisTable): number {
  return table.geometryType ? dimensionOf(table) : 0
}

/** A map of the service's layers, for users who open the item. */
function mapOf(url: string, tables: AnalysisTable[], decimalPlaces: DecimalPlaces) {
  const entries = tables.map((table, id) => {
    const properties = { popupInfo: popupOf(table, decimalPlaces) }
    return { table, mapLayer: featureLayer(`result_${id}`, table.name, `${url}/${id}`, properties) }
  })
  const layersWhere = (isSpatial: boolean) =>
    entries.filter(({ table }) => !!table.geometryType === isSpatial).map(({ mapLayer }) => mapLayer)
  return webMapOf({ layers: layersWhere(true).reverse(), tables: layersWhere(false) })
}

/** The item that a request specifies for its result: a new one, or one of the user's own that is still empty. */
export async function itemFor({ run: { context, user } }: Workspace, outputName: string): Promise<Item> {
  await Promise.all([context.items.refresh(), context.catalog.refresh()])
  const { serviceProperties, itemProperties } = readOutputName(outputName)
  const title = String(serviceProperties?.name ?? '').trim()
  if (!title) throw new ServiceFault(400, 'Enter a name for the result.')
  const { snippet, description, tags } = itemProperties ?? {}
  const itemId = String(itemProperties?.itemId ?? newId())
  const existing = context.items.find(itemId)
  const isTaken =
    (existing
      ? existing.owner !== user || existing.url || existing.dataType
      : !context.items.isGone(itemId)) ||
    // With the ID of a deleted item, another user could see its results.
    context.catalog.services.some(({ item }) => item === itemId)
  if (!/^[\da-f]{32}$/.test(itemId) || isTaken)
    throw new ServiceFault(403, 'The result can’t replace another item.')
  return {
    ...createItemDefaults(),
    id: itemId,
    owner: user!,
    type: '',
    access: 'private',
    created: Date.now(),
    thumbnail: null,
    extent: [],
    ...existing,
    title,
    modified: Date.now(),
    snippet: String(snippet ?? existing?.snippet ?? ''),
    description: String(description ?? existing?.description ?? ''),
    tags: Array.isArray(tags) ? tags.map(String) : (existing?.tags ?? ['analysis']),
  }
}

/** Deletes the results of deleted items, and the tables of interrupted runs. */
export async function removeLeftovers({ database, catalog, items, stores }: Context) {
  await catalog.refresh()
  const results = catalog.services.filter(({ layers }) => layers.some(isAnalysisLayer))
  // Another process may be about to store the item.
  const isOrphaned = ({ item, layers }: ServiceEntry) =>
    items.isGone(item!) && !(stores.sharedStore && layers.some(({ table }) => isInUse(table!)))
  const tables = results
    .filter((service) => !isOrphaned(service))
    .flatMap(({ layers }) => layers.map(({ table }) => table))
  const leftovers = await database.query<{ name: string }>(
    `SELECT tablename AS name FROM pg_tables WHERE starts_with(tablename, $1) AND NOT tablename = ANY($2::text[])`,
    [tablePrefix, tables],
  )
  for (const { name } of leftovers) {
    if (!(stores.sharedStore && isInUse(name))) await database.query(`DROP TABLE IF EXISTS ${name}`)
  }
  await database.query('DELETE FROM kept_results WHERE item = ANY($1::text[])', [
    results.filter(isOrphaned).map(({ item }) => item),
  ])
}

function serviceOf(name: string, layers: AnalysisTable[]): ServiceEntry {
  const description = 'Results of an analysis'
  return { name, description, hosted: true, kinds: ['FeatureServer'], maxRecordCount: maxReturned, layers }
}

function readOutputName(text: string): OutputName {
  if (!text.trim().startsWith('{')) return { serviceProperties: { name: text } }
  try {
    return JSON.parse(text)
  } catch {
    throw new ServiceFault(400, 'The parameter "outputName" isn’t valid.')
  }
}

function isAnalysisLayer({ table }: LayerEntry): boolean {
  return !!table?.startsWith(tablePrefix)
}

/** Publishes a service with results and returns its name. Tries again if another process takes that name first. */
async function publish({ catalog, database }: Context, entry: ServiceEntry, title: string): Promise<string> {
  for (;;) {
    await catalog.refresh()
    const name = findFreeName(catalog, title)
    const [inserted] = await database.query(
      `INSERT INTO kept_results VALUES ($1, $2) ON CONFLICT ((service::json->>'name')) DO NOTHING RETURNING item`,
      [entry.item, JSON.stringify({ ...entry, name })],
    )
    if (inserted) return name
  }
}

/** Two results can have the same title, but not the same URL. */
function findFreeName(catalog: Context['catalog'], title: string): string {
  const base = title.replace(/[^\p{L}\p{N}]+/gu, '_').slice(0, 98)
  let name = base
  for (let number = 2; catalog.findService(name, true); number++) name = `${base}_${number}`
  return name
}

/** The decimal places of calculated values in pop-ups. */
type DecimalPlaces = Map<Field, number>

/** Two for most columns, but more if all values are small. Otherwise, 0.001 would become "0.00". */
async function findDecimalPlaces({ database }: Workspace, tables: AnalysisTable[]): Promise<DecimalPlaces> {
  const decimalPlaces: DecimalPlaces = new Map()
  for (const { table, fields } of tables) {
    for (const field of fields) {
      if (!/Double|Single/.test(field.type) || field.format === null) continue
      const name = quote(field.name)
      const [{ max, measured }] = await database.query<{ max: number | null; measured: boolean | null }>(
        `SELECT max(abs(${name}))::float8 AS max, bool_or(${name}::text ~ '\\.\\d{9}') AS measured FROM ${table}`,
      )
      // Values look as in the input, unless they are areas or lengths such as 243.15578927743135.
      if (field.format && !measured) continue
      decimalPlaces.set(field, max ? Math.min(15, Math.max(2, 2 - Math.floor(Math.log10(max)))) : 2)
    }
  }
  return decimalPlaces
}

function popupOf({ name, fields }: AnalysisTable, decimalPlaces: DecimalPlaces) {
  const visibleFields = fields.filter(({ type }) => type !== 'corvaneFieldTypeOID')
  return {
    title: name,
    description: null,
    showAttachments: false,
    mediaInfos: [],
    fieldInfos: visibleFields.map((field) => ({
      fieldName: field.name,
      label: field.alias,
      isEditable: false,
      visible: true,
      tooltip: '',
      stringFieldOption: 'textbox',
      ...(decimalPlaces.has(field) && { format: { places: decimalPlaces.get(field), digitSeparator: true } }),
    })),
  }
}
