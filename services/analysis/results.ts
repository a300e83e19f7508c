import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type { Context } from '../Endpoints'
import { describeLayer } from '../layers/describe'
import extentsOf from '../layers/extentsOf'
import query from '../layers/query'
import { featureLayer, hosted } from '../portal/content/WebMap'
import webMapOf from '../portal/content/webMapOf'
import { type Item, newId, undescribed } from '../portal/Items'
import { asMap } from '../portal/itemParts'
import ServiceFault from '../ServiceFault'
import firstView from './firstView'
import { dimensionOf } from './places'
import type Sheet from './Sheet'
import Workspace, { isInUse, prefix } from './Workspace'

type Results = [name: string, sheet: Sheet][]

/** Results with more features should stay on the server. */
const mostAnswered = 20_000

/** Results to return directly, each as a description and its features. */
export async function answerCollection(work: Workspace, results: Results, outSR: string) {
  const answers: Record<string, object> = {}
  for (const [name, sheet] of results) {
    if (sheet.count > mostAnswered) {
      throw new ServiceFault(400, `"${sheet.name}" has ${sheet.count.toLocaleString('en')} features.`, [
        'Name the result to save it as a layer instead.',
      ])
    }
    const service = serviceOf('', [sheet])
    const extent = await extentsOf(work.database).layer(service, sheet)
    const features: unknown[] = []
    const answered = await readFeatures(work, sheet, outSR, (some) => features.push(...some))
    answers[name] = {
      layerDefinition: describeLayer(service, sheet, 'FeatureServer', extent),
      featureSet: { ...answered, features },
    }
  }
  return answers
}

/** Reads the features of a sheet in batches, in the form of a query response. Returns what applies to all of them. */
export async function readFeatures<Feature>(
  work: Workspace,
  sheet: Sheet,
  outSR: string,
  take: (features: Feature[], isFirst: boolean) => void,
) {
  const service = { ...serviceOf('', [sheet]), maxRecordCount: sheet.count }
  let about = {}
  await work.inParts(sheet, async (begin, end) => {
    const where = `OBJECTID > ${begin} AND OBJECTID <= ${end}`
    const text = await query(work.database, service, sheet, { outSR, outFields: '*', where })
    const { geometryType, spatialReference, features } = JSON.parse(text as string)
    about = { geometryType, spatialReference }
    take(features, !begin)
  })
  return about
}

interface OutputName {
  serviceProperties?: { name?: string }
  itemProperties?: { itemId?: string; snippet?: string; description?: string; tags?: string[] }
}

/** Saves all results in one feature service, and creates its item. The first result refers to the item. */
export async function keepResult(work: Workspace, results: Results, item: Item) {
  const { context } = work.run
  const [[resultName, first]] = results
  // The first layer of a service is on top, so points come before areas, which would hide them.
  const sheets = results.map(([, sheet]) => sheet).sort((a, b) => rankOf(a) - rankOf(b))
  const made = serviceOf('', sheets)
  const { xmin, ymin, xmax, ymax } = await extentsOf(work.database).service({ ...made, wkid: 4326 })
  const initialExtent = await firstView(work.database, made)
  const kept = new Workspace(work.run, context.database)
  let name: string
  try {
    const layers: Sheet[] = []
    for (const sheet of sheets) layers.push({ ...(await kept.copy(sheet, work)), id: layers.length })
    name = await publish(context, { ...made, layers, initialExtent, item: item.id }, item.title)
    if (work.run.signal.aborted)
      await context.database.query('DELETE FROM kept_results WHERE item = $1', [item.id])
    work.run.signal.throwIfAborted()
    for (const layer of layers) kept.keep(layer)
  } finally {
    await kept.close()
  }
  const url = `${hosted}/${encodeURIComponent(name)}/FeatureServer`
  const described: Item = {
    ...item,
    type: 'Feature Service',
    typeKeywords: ['Data', 'Service', 'Feature Service', 'Hosted Service', asMap],
    url,
    extent: [
      [xmin, ymin],
      [xmax, ymax],
    ],
  }
  await context.items.put(described, Buffer.from(JSON.stringify(mapOf(url, sheets))))
  return { [resultName]: { itemId: item.id, layerInfo: { popupInfo: popupOf(first) } } }
}

function rankOf(sheet: Sheet): number {
  return sheet.geometryType ? dimensionOf(sheet) : 0
}

/** A map of the service's layers, for users who open the item. */
function mapOf(url: string, sheets: Sheet[]) {
  const parts = sheets.map((sheet, id) => {
    const more = { popupInfo: popupOf(sheet) }
    return { sheet, part: featureLayer(`result_${id}`, sheet.name, `${url}/${id}`, more) }
  })
  const partsWhere = (isLayer: boolean) =>
    parts.filter(({ sheet }) => !!sheet.geometryType === isLayer).map(({ part }) => part)
  return webMapOf({ layers: partsWhere(true).reverse(), tables: partsWhere(false) })
}

/** The item that a request specifies for its result: a new one, or one of the user's own that is still empty. */
export async function itemFor({ run: { context, user } }: Workspace, outputName: string): Promise<Item> {
  await Promise.all([context.items.refresh(), context.catalog.refresh()])
  const { serviceProperties, itemProperties } = readName(outputName)
  const title = String(serviceProperties?.name ?? '').trim()
  if (!title) throw new ServiceFault(400, 'Enter a name for the result.')
  const { snippet, description, tags } = itemProperties ?? {}
  const itemId = String(itemProperties?.itemId ?? newId())
  const before = context.items.find(itemId)
  const isTaken =
    (before ? before.owner !== user || before.url || before.dataType : !context.items.isGone(itemId)) ||
    // With the ID of a deleted item, another user could see its results.
    context.catalog.services.some(({ item }) => item === itemId)
  if (!/^[\da-f]{32}$/.test(itemId) || isTaken)
    throw new ServiceFault(403, 'The result can’t replace another item.')
  return {
    ...undescribed(),
    id: itemId,
    owner: user!,
    type: '',
    access: 'private',
    created: Date.now(),
    thumbnail: null,
    extent: [],
    ...before,
    title,
    modified: Date.now(),
    snippet: String(snippet ?? before?.snippet ?? ''),
    description: String(description ?? before?.description ?? ''),
    tags: Array.isArray(tags) ? tags.map(String) : (before?.tags ?? ['analysis']),
  }
}

/** Deletes the results of deleted items, and the tables of interrupted runs. */
export async function clearResults({ database, catalog, items, stores }: Context) {
  await catalog.refresh()
  const results = catalog.services.filter(({ layers }) => layers.some(isOfAnalysis))
  // Another process may be about to store the item.
  const isLeft = ({ item, layers }: ServiceEntry) =>
    items.isGone(item!) && !(stores.board && layers.some(({ table }) => isInUse(table!)))
  const tables = results
    .filter((service) => !isLeft(service))
    .flatMap(({ layers }) => layers.map(({ table }) => table))
  const left = await database.query<{ name: string }>(
    `SELECT tablename AS name FROM pg_tables WHERE starts_with(tablename, $1) AND NOT tablename = ANY($2::text[])`,
    [prefix, tables],
  )
  for (const { name } of left) {
    if (!(stores.board && isInUse(name))) await database.query(`DROP TABLE IF EXISTS ${name}`)
  }
  await database.query('DELETE FROM kept_results WHERE item = ANY($1::text[])', [
    results.filter(isLeft).map(({ item }) => item),
  ])
}

function serviceOf(name: string, layers: Sheet[]): ServiceEntry {
  const description = 'Results of an analysis'
  return { name, description, hosted: true, kinds: ['FeatureServer'], maxRecordCount: mostAnswered, layers }
}

function readName(text: string): OutputName {
  if (!text.trim().startsWith('{')) return { serviceProperties: { name: text } }
  try {
    return JSON.parse(text)
  } catch {
    throw new ServiceFault(400, 'The parameter "outputName" isn’t valid.')
  }
}

function isOfAnalysis({ table }: LayerEntry): boolean {
  return !!table?.startsWith(prefix)
}

/** Publishes a service with results and returns its name. Tries again if another process takes that name first. */
async function publish({ catalog, database }: Context, entry: ServiceEntry, title: string): Promise<string> {
  for (;;) {
    await catalog.refresh()
    const name = freeName(catalog, title)
    const [kept] = await database.query(
      `INSERT INTO kept_results VALUES ($1, $2) ON CONFLICT ((service::json->>'name')) DO NOTHING RETURNING item`,
      [entry.item, JSON.stringify({ ...entry, name })],
    )
    if (kept) return name
  }
}

/** Two results can have the same title, but not the same URL. */
function freeName(catalog: Context['catalog'], title: string): string {
  const plain = title.replace(/[^\p{L}\p{N}]+/gu, '_').slice(0, 98)
  let name = plain
  for (let number = 2; catalog.service(name, true); number++) name = `${plain}_${number}`
  return name
}

function popupOf({ name, fields }: Sheet) {
  const shown = fields.filter(({ type }) => type !== 'corvaneFieldTypeOID')
  return {
    title: name,
    description: null,
    showAttachments: false,
    mediaInfos: [],
    fieldInfos: shown.map(({ name: fieldName, alias: label, type }) => ({
      fieldName,
      label,
      isEditable: false,
      visible: true,
      tooltip: '',
      stringFieldOption: 'textbox',
      ...(/Double|Single/.test(type) && { format: { places: 2, digitSeparator: true } }),
    })),
  }
}
