import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import findLayersOnMap, { namesOf } from 'kesto/findLayersOnMap'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { FieldRecord, LayerEntry, StoredEntry } from './AttributeTableConfig'
import utils from './utils'

/** The layer that each entry was stored for: null if its service doesn't respond, and undefined if the map lacks it. */
export function layersFor(
  stored: StoredEntry[],
  infos: LayerInfo[],
  map?: CorvaneMap,
): (LayerInfo | null | undefined)[] {
  const records = stored.map((entry) => ({ id: entry.id, title: titleOf(entry), url: entry.layer?.url }))
  return findLayersOnMap(records, infos, namesOf, map)
}

/** The layer's title when the entry was stored. Layers with the same title have their ID at the end of the name. */
export function titleOf({ id, name }: StoredEntry): string | undefined {
  return name?.endsWith(`-${id}`) ? name.slice(0, -id.length - 1) : name
}

/** Entries for all layers, in the map's order. Stored settings take precedence over the map's. */
export default function completeEntries(infos: LayerInfo[], stored: StoredEntry[]): Promise<LayerEntry[]> {
  const entries = utils.getConfigInfosFromLayerInfos(infos)
  const layers = layersFor(stored, infos, infos[0]?.map)
  return Promise.all(
    entries.map(async (entry, index) => {
      const known = stored[layers.indexOf(infos[index])]
      if (!known) return entry
      const { show = entry.show, layer = entry.layer } = known
      const { url = entry.layer.url, fields } = withLayerFieldNames(layer, entry.layer.fields)
      const chosen = entry.layer.fields?.length && fields?.length
      const all = chosen ? await mergeFields(infos[index]!, entry.layer.fields!, fields!) : fields
      return { ...entry, show, layer: { url, ...(all && { fields: all }) } }
    }),
  )
}

/** Merges stored columns into those of the pop-up. Others are kept if the layer still has the field. */
async function mergeFields(
  info: LayerInfo,
  offered: FieldRecord[],
  stored: FieldRecord[],
): Promise<FieldRecord[]> {
  const extra = stored.filter(({ name }) => !offered.some((field) => field.name === name))
  const own = extra.length ? await readFields(info) : []
  const kept = extra.filter(({ name }) => !own || own.some((field) => field.name === name))
  const all = [...offered.map((field) => ({ ...field })), ...kept]
  utils.merge(all, stored, 'name', Object.assign)
  return utils.syncOrderWith(all, stored, 'name')
}

/** Null if the layer can't be loaded now. All stored columns are kept then. */
export async function readFields(info: LayerInfo): Promise<FieldRecord[] | null> {
  const layer = (await info.getLayerObject().catch(() => null)) as FeatureLayer | null
  return layer?.fields?.map(({ name, alias }) => ({ name, alias, show: true })) ?? null
}
