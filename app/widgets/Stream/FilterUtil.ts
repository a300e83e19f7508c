import type StreamLayer from 'corvane/layers/StreamLayer'
import FilterUtils from 'kesto/filterUtils'
import shared from 'kesto/shared/utils'
import type { FilterEntry } from './StreamConfig'

/** A layer's own filter as one that can be chosen; null when it can't be shown as comparisons. */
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
