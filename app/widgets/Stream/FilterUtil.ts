import type StreamLayer from 'corvane/layers/StreamLayer'
import FilterUtils from 'kesto/filterUtils'
import shared from 'kesto/shared/utils'
import type { FilterEntry } from './StreamConfig'

/** Converts a layer's own filter to one that users can select. Returns null if it can't be shown as comparisons. */
export function buildFilterInfoFromString(
  { url, _json }: StreamLayer,
  definitionExpression: string,
  name: string,
): FilterEntry | null {
  const utils = new FilterUtils()
  utils.isHosted = shared.isHostedService(url!)
  if (!utils.setFieldsStoreByFieldInfos(JSON.parse(_json).fields ?? [])) return null
  try {
    const filterInfo = utils.getFilterObjByExpr(definitionExpression)
    return filterInfo ? { inherited: true, definitionExpression, name, filterInfo } : null
  } catch (error) {
    console.error(error)
    return null
  }
}
