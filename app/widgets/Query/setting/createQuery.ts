import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type { SourcePopupItem } from 'kesto/controls/_QueryableLayerSourcePopup'
import Message from 'kesto/controls/Message'
import type { FilterObject } from 'kesto/filter/FilterObject'
import FilterUtils, { type FieldDescription } from 'kesto/filterUtils'
import shared from 'kesto/shared/utils'
import completeQuery from '../defaults'
import type { QueryTaskConfig } from '../QueryConfig'

/** A new query for a layer, with the layer's name and the filter that it has on the map. */
export default function createQuery({ name, url, definition, layerInfo }: SourcePopupItem): QueryTaskConfig {
  const layerDefinition = definition as LayerDefinitionJSON
  const layer = layerInfo?.layerObject as Partial<FeatureLayer> | undefined
  const clause = layer?.getDefinitionExpression?.()
  const filter = (clause && parseClause(clause, url, layerDefinition.fields)) || undefined
  return completeQuery({ name, url, filter }, layerDefinition)
}

export function parseClause(
  clause: string,
  url: string,
  fields: FieldDescription[] = [],
): FilterObject | null {
  const utils = new FilterUtils()
  utils.isHosted = shared.isHostedService(url)
  utils.setFieldsStoreByFieldInfos(fields)
  try {
    const filter = utils.getFilterObjByExpr(clause)
    if (filter) return filter
  } catch (error) {
    console.error(error)
  }
  new Message({ text: kestoNls.filterBuilder.error.cantParseSQL })
  return null
}
