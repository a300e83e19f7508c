/*
 * Narrows an editor's layers to those whose geometry can be edited right now, combining each
 * layer's own state with the editor's settings for it.
 */
import type FeatureLayer from '../../../layers/FeatureLayer'
import type EditorSettings from '../EditorSettings'

/** The line and polygon layers that are visible, and whose shapes can be changed. */
export default function findReshapableLayers({ layers, layerInfos }: EditorSettings): FeatureLayer[] {
  return layers.filter((layer) => {
    const { visible, _isMapAtVisibleScale, allowGeometryUpdates, hasM, geometryType } = layer
    // A layer without an entry in layerInfos counts as unlocked.
    const isLocked = layerInfos.some((info) => info.featureLayer === layer && info.disableGeometryUpdate)
    const isVisible = visible && _isMapAtVisibleScale
    const canChange = allowGeometryUpdates && !hasM && !isLocked && layer.getEditCapabilities().canUpdate
    return isVisible && canChange && /Polyline|Polygon/.test(geometryType ?? '')
  })
}
