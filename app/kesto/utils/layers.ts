import orluneUtils from 'corvane/orlune/utils'
import type { CreateMapOptions } from 'corvane/orlune/webMap/createMap'
import request, { type RequestOptions } from 'corvane/request'
import { appendPath } from 'corvane/urlUtils'
import portalUrlUtils from '../portalUrlUtils'

/** The distinct values of a field, as the layer's `generateRenderer` operation returns them. */
export async function getUniqueValues(
  layerUrl: string,
  fieldName: string,
  options: Pick<RequestOptions, 'signal' | 'timeout'> = {},
): Promise<unknown[]> {
  const definition = { type: 'uniqueValueDef', uniqueValueFields: [fieldName] }
  const response = await request<{ uniqueValueInfos?: { value: unknown }[] }>({
    url: appendPath(layerUrl, 'generateRenderer'),
    content: { classificationDef: JSON.stringify(definition), f: 'json' },
    ...options,
  })
  return (response.uniqueValueInfos ?? []).map((info) => info.value)
}

/** The layers of map services can be queried, too, if their capabilities allow it. */
export function isFeaturelayerUrlSupportQuery(layerUrl: string, capabilities = ''): boolean {
  // A layer that doesn't state its capabilities can be queried. The analysis tools may have added "Extract" to it.
  if (/\/FeatureServer(\/|$)/i.test(layerUrl)) return /^(Extract)?$|\bQuery\b/i.test(capabilities)
  return /\/MapServer(\/|$)/i.test(layerUrl) && /\b(Data|Query)\b/i.test(capabilities)
}

export function isImageServiceSupportQuery(capabilities = ''): boolean {
  return /\bCatalog\b/i.test(capabilities)
}

/** Creates a map from a portal's web map item. */
export function createWebMap(
  portalUrl: string,
  itemId: string,
  mapElement: HTMLElement | string,
  options: CreateMapOptions = {},
) {
  orluneUtils.orluneUrl = portalUrlUtils.getBaseItemUrl(portalUrl)
  return orluneUtils.createMap(itemId, mapElement, options)
}
