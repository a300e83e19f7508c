import type LayerInfo from '../../LayerInfos/LayerInfo'
import serviceBrowserRuleUtils from '../../serviceBrowserRuleUtils'

/** What a services directory calls each type of map layer. */
const directoryTypes: Record<string, string> = {
  OrluneDynamicMapServiceLayer: 'MapServer',
  OrluneTiledMapServiceLayer: 'MapServer',
  GroupLayer: 'Group Layer',
  FeatureCollection: 'Group Layer',
  FeatureLayer: 'Feature Layer',
  Table: 'Table',
}

const rule = serviceBrowserRuleUtils.getFeaturelayerServiceBrowserRule()

/** The URL of the icon that the layer has in a services directory, or an empty string if there is none. */
export default function iconOf({ layerObject }: LayerInfo, layerType: string, isOpen: boolean): string {
  const type = directoryTypes[layerType] ?? ''
  const { geometryType } = layerObject as { geometryType?: string }
  const name = /ImageService/.test(layerType)
    ? 'image_layer.png'
    : rule.getIconImageName({ name: '', url: '', type, definition: { geometryType } }, isOpen)
  return name && `kesto/css/images/${name}`
}
