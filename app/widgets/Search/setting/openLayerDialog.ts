import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type Popup from 'kesto/controls/Popup'
import selectLayer from 'kesto/selectLayer'
import { defaults, type LayerSource } from '../SearchConfig'
import type texts from './nls/strings.json'

interface Context {
  map: CorvaneMap
  appConfig: LiveAppConfig
  nls: typeof texts
}

/** Lets the user select a layer from the map, from the portal, or by URL. The new source has default settings. */
export default function openLayerDialog(
  { map, appConfig, nls }: Context,
  onSelect: (source: LayerSource, description: object) => void,
): Popup {
  const options = { map, appConfig, title: nls.setLayerSource }
  return selectLayer(FeaturelayerSourcePopup, options, ({ name = '', url, definition, layerInfo }) => {
    const { displayField } = definition as { displayField?: string }
    const layer = { layerId: layerInfo?.id ?? null, url, name, placeholder: '' }
    const fields = { searchFields: [], displayField: displayField ?? '', exactMatch: false }
    onSelect({ ...layer, ...fields, searchInCurrentMapExtent: false, ...defaults, type: 'query' }, definition)
  })
}
