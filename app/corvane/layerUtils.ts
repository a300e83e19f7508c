import withGroups from 'rules/layers/groups'
import { isInScale } from './geometry/scaleUtils'
import type LayerInfo from './layers/LayerInfo'
import type LayerTimeOptions from './layers/LayerTimeOptions'

type Listed<T> = (T | null | undefined)[] | Record<number, T | null | undefined>

/** Where clauses by layer ID, in the format of map services. Null if there are none. */
export function _serializeLayerDefinitions(definitions: Listed<string> | null | undefined): string | null {
  return jsonOf(definitions, (clause) => clause)
}

/** Time options by layer ID. `ids` limits them to these layers. */
export function _serializeTimeOptions(
  options: Listed<LayerTimeOptions> | null | undefined,
  ids?: number[] | null,
): string | null {
  return jsonOf(options, (entry, id) => (!ids || ids.includes(id) ? entry.toJson() : null))
}

/** IDs of the layers that are visible at a scale. */
export function _getLayersForScale(
  scale: number,
  infos: Pick<LayerInfo, 'id' | 'minScale' | 'maxScale' | 'parentLayerId'>[],
): number[] {
  const chainOf = withGroups(infos)
  return infos.filter((info) => chainOf(info).every((layer) => isInScale(scale, layer))).map(({ id }) => id)
}

function jsonOf<T>(
  list: Listed<T> | null | undefined,
  write: (entry: T, id: number) => unknown,
): string | null {
  const entries = Object.entries(list ?? {}).flatMap(([id, entry]) => {
    const json = entry ? write(entry as T, Number(id)) : null
    return json ? [[id, json] as const] : []
  })
  return entries.length ? JSON.stringify(Object.fromEntries(entries)) : null
}

const layerUtils = { _serializeLayerDefinitions, _serializeTimeOptions, _getLayersForScale }

export default layerUtils
