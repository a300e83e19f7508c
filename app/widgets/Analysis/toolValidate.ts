import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type { LayerResult, MapLayer } from './layerUtil'
import type PrivilegeUtil from './PrivilegeUtil'
import type { LayerParameter, ToolDefinition } from './toolSettings'

type PrivilegeInfo = Pick<PrivilegeUtil, 'getUser' | 'isAdmin'>

/** Whether a parameter accepts a layer. */
export function fits({ geometryType = '' }: MapLayer, geomTypes: string[]): boolean {
  return geomTypes.includes(geometryType) || (geomTypes.length === 1 && geomTypes[0] === '*')
}

/** Checks whether a map has the layers that a tool needs. */
const toolValidate = {
  isValid(layers: LayerResult, tool: ToolDefinition, privilegeUtil: PrivilegeInfo): boolean {
    const { controlID, analysisLayer, requiredParam = null } = tool
    if (controlID.includes('MergeLayers')) return toolValidate.mergeAvailable(layers.layerObjects)
    if (controlID.includes('ExtractData')) return toolValidate.extractAvailable(layers, privilegeUtil)
    return toolValidate.paramAvailable(layers.layerObjects, analysisLayer!, requiredParam)
  },

  /** Whether two layers have the same geometry type. */
  mergeAvailable(layers: MapLayer[]): boolean {
    const types = [...new Set(layers)].map(({ geometryType }) => geometryType)
    return new Set(types).size < types.length
  },

  /** Whether there is a layer to analyze, and another one for the other required parameter. */
  paramAvailable(layers: MapLayer[], main: LayerParameter, required: LayerParameter | null): boolean {
    const first = layers.find((layer) => fits(layer, main.geomTypes))
    if (!first || !required) return !!first
    return layers.some((layer) => layer.id !== first.id && fits(layer, required.geomTypes))
  },

  /**
   * Marks the layers whose data can be extracted, and returns whether there are any. These are layers whose data is in
   * the page, and for administrators also their organization's services.
   */
  extractAvailable({ layerInfos, layerInfosObject }: LayerResult, privilegeUtil: PrivilegeInfo): boolean {
    const notes = layerInfosObject.getMapNotesLayerInfoArray()
    const orgId = privilegeUtil.getUser()?.orgId
    const extractable = layerInfos.flatMap((info) => {
      const { declaredClass, type, url } = info.layerObject as MapLayer
      // The records of a feed are in its sublayers.
      if (declaredClass === 'corvane.layers.GeoRSSLayer') return [info, ...info.getSubLayers()]
      if (declaredClass === 'corvane.layers.CSVLayer') return [info]
      if (toolValidate._isMapNotes(notes, info) || type === 'FeatureCollection') return info.getSubLayers()
      return privilegeUtil.isAdmin() && orgId && url?.includes(`/${orgId}/`) ? [info] : []
    })
    for (const info of extractable) toolValidate._addExtractCapability(info)
    return extractable.length > 0
  },

  _isMapNotes: (notes: LayerInfo[], { id }: LayerInfo): boolean => notes.some((info) => info.id === id),

  _addExtractCapability({ layerObject }: LayerInfo): true {
    const layer = layerObject as MapLayer
    if (!layer.capabilities) layer.capabilities = 'Extract'
    else if (!layer.capabilities.includes('Extract')) layer.capabilities += ',Extract'
    return true
  },
}
export default toolValidate
