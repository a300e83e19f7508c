import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import findLayersOnMap, { namesOf } from 'kesto/findLayersOnMap'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { FieldRecord, LayerEntry, StoredEntry } from './AttributeTableConfig'
import utils from './utils'

/** The layer that each entry was stored for: null if its service doesn't respond, and undefined if the map lacks it. */
export function findStoredLayers(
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
  const layers = findStoredLayers(stored, infos, infos[0]?.map)
  return Promise.all(
    entries.map(async (entry, index) => {
      const storedEntry = stored[layers.indexOf(infos[index])]
      if (!storedEntry) return entry
      const { show = entry.show, layer = entry.layer } = storedEntry
      const { url = entry.layer.url, fields } = withLayerFieldNames(layer, entry.layer.fields)
      const haveFields = entry.layer.fields?.length && fields?.length
      const allFields = haveFields ? await mergeFields(infos[index]!, entry.layer.fields!, fields!) : fields
      return { ...entry, show, layer: { url, ...(allFields && { fields: allFields }) } }
    }),
  )
}

/** Merges stored columns into those of the pop-up. Others are kept if the layer still has the field. */
async function mergeFields(
  info: LayerInfo,
  popupFields: FieldRecord[],
  stored: FieldRecord[],
): Promise<FieldRecord[]> {
  const extra = stored.filter(({ name }) => !popupFields.some((field) => field.name === name))
  const layerFields = extra.length ? await readFields(info) : []
  const kept = extra.filter(({ name }) => !layerFields || layerFields.some((field) => field.name === name))
  const all = [...popupFields.map((field) => ({ ...field })), ...kept]
  utils.merge(all, stored, 'name', Object.assign)
  return utils.syncOrderWith(all, stored, 'name')
}

/** Null if the layer can't be loaded now. All stored columns are kept then. */
export async function readFields(info: LayerInfo): Promise<FieldRecord[] | null> {
  const layer = (await info.getLayerObject().catch(() => null)) as FeatureLayer | null
  return layer?.fields?.map(({ name, alias }) => ({ name, alias, show: true })) ?? null
}
