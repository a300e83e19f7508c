import type Geometry from '../../../geometry/Geometry'
import type FeatureLayer from '../../../layers/FeatureLayer'
import Query from '../../../tasks/query'

interface CountOptions {
  geometry?: Geometry | null
  where?: string
  geometryType?: string
}

/** The number of features that a tool would have to process. */
export default function getLayerFeatureCount(
  layer: Pick<FeatureLayer, 'queryCount'>,
  { geometry = null, where = '1=1', geometryType = 'corvaneGeometryEnvelope' }: CountOptions = {},
): Promise<number> {
  return layer.queryCount(Object.assign(new Query({ geometry, where }), { geometryType }))
}
