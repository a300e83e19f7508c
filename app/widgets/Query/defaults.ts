import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import symbolUtils from 'kesto/symbolUtils'
import { getSymbolTypeByGeometryType } from 'kesto/utils/fields'
import type { QueryTaskConfig, StoredQuery } from './QueryConfig'

/** Completes a query with defaults. Without any settings, it finds all records of its layer. */
export default function completeQuery(query: StoredQuery, layer: LayerDefinitionJSON): QueryTaskConfig {
  const { displayField, objectIdField, fields = [] } = layer
  const type = symbolTypeOf(layer, query.url)
  return {
    orderByFields: [],
    ...query,
    name: query.name ?? layer.name ?? '',
    filter: { logicalOperator: 'AND', parts: [], expr: '1=1', ...query.filter },
    popup: { title: displayField ? `\${${displayField}}` : '', fields: [], ...query.popup },
    resultsSymbol: query.resultsSymbol ?? (type ? symbolUtils.getDefaultSymbol(type).toJson() : null),
    objectIdField:
      objectIdField ||
      (fields.find((field) => field.type === 'corvaneFieldTypeOID')?.name ?? query.objectIdField ?? ''),
  }
}

/** Records of a table have no geometry. Those of an image service are the areas that its images cover. */
export function symbolTypeOf({ type, geometryType }: LayerDefinitionJSON, url: string) {
  if (type === 'Table') return null
  if (/\/ImageServer\b/i.test(url)) return 'fill'
  return getSymbolTypeByGeometryType(geometryType ?? '') || 'marker'
}
