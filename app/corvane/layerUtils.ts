import createGroupFinder from 'rules/layers/groups'
import { isInScale } from './geometry/scaleUtils'
import type LayerInfo from './layers/LayerInfo'
import type LayerTimeOptions from './layers/LayerTimeOptions'

type ById<T> = (T | null | undefined)[] | Record<number, T | null | undefined>

/** Where clauses by layer ID, in the format of map services. Null if there are none. */
export function _serializeLayerDefinitions(definitions: ById<string> | null | undefined): string | null {
  return encodeById(definitions, (clause) => clause)
}

/** Time options by layer ID. `ids` limits them to these layers. */
export function _serializeTimeOptions(
  options: ById<LayerTimeOptions> | null | undefined,
  ids?: number[] | null,
): string | null {
  return encodeById(options, (entry, id) => (!ids || ids.includes(id) ? entry.toJson() : null))
}

/** IDs of the layers that are visible at a scale. */
export function _getLayersForScale(
  scale: number,
  infos: Pick<LayerInfo, 'id' | 'minScale' | 'maxScale' | 'parentLayerId'>[],
): number[] {
  const withAncestors = createGroupFinder(infos)
  return infos
    .filter((info) => withAncestors(info).every((layer) => isInScale(scale, layer)))
    .map(({ id }) => id)
}

function encodeById<T>(
  list: ById<T> | null | undefined,
  encode: (entry: T, id: number) => unknown,
): string | null {
  const entries = Object.entries(list ?? {}).flatMap(([id, entry]) => {
    const json = entry ? encode(entry as T, Number(id)) : null
    return json ? [[id, json] as const] : []
  })
  return entries.length ? JSON.stringify(Object.fromEntries(entries)) : null
}

const layerUtils = { _serializeLayerDefinitions, _serializeTimeOptions, _getLayersForScale }

export default layerUtils
