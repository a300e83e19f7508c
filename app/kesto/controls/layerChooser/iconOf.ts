import type LayerInfo from '../../LayerInfos/LayerInfo'
import serviceBrowserRuleUtils from '../../serviceBrowserRuleUtils'

/** What a services directory calls a layer of the map. */
const directoryTypes: Record<string, string> = {
  OrluneDynamicMapServiceLayer: 'MapServer',
  OrluneTiledMapServiceLayer: 'MapServer',
  GroupLayer: 'Group Layer',
  FeatureCollection: 'Group Layer',
  FeatureLayer: 'Feature Layer',
  Table: 'Table',
}

const rule = serviceBrowserRuleUtils.getFeaturelayerServiceBrowserRule()

/** The picture that the same layer has in a services directory; the empty text for none. */
export default function iconOf({ layerObject }: LayerInfo, layerType: string, isOpen: boolean): string {
  const type = directoryTypes[layerType] ?? ''
  const { geometryType } = layerObject as { geometryType?: string }
  const name = /ImageService/.test(layerType)
    ? 'image_layer.png'
    : rule.getIconImageName({ name: '', url: '', type, definition: { geometryType } }, isOpen)
  return name && `kesto/css/images/${name}`
}
