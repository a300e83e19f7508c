import type FeatureLayer from '../../../layers/FeatureLayer'
import type EditorSettings from '../EditorSettings'

/** The line and polygon layers that are visible, and whose shapes can be changed. */
export default function shapeLayers({ layers, layerInfos }: EditorSettings): FeatureLayer[] {
  return layers.filter((layer) => {
    const { visible, _isMapAtVisibleScale, allowGeometryUpdates, hasM, geometryType } = layer
    const isKept = layerInfos.some((info) => info.featureLayer === layer && info.disableGeometryUpdate)
    const isSeen = visible && _isMapAtVisibleScale
    const canChange = allowGeometryUpdates && !hasM && !isKept && layer.getEditCapabilities().canUpdate
    return isSeen && canChange && /Polyline|Polygon/.test(geometryType ?? '')
  })
}
