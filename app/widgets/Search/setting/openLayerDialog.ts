import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import chooseLayer from 'kesto/chooseLayer'
import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type Popup from 'kesto/controls/Popup'
import { defaults, type LayerSource } from '../SearchConfig'
import type texts from './nls/strings.json'

interface Surroundings {
  map: CorvaneMap
  appConfig: LiveAppConfig
  nls: typeof texts
}

/** Lets the user select a layer from the map, from the portal, or by URL. The new source has default settings. */
export default function openLayerDialog(
  { map, appConfig, nls }: Surroundings,
  take: (source: LayerSource, description: object) => void,
): Popup {
  const choice = { map, appConfig, title: nls.setLayerSource }
  return chooseLayer(FeaturelayerSourcePopup, choice, ({ name = '', url, definition, layerInfo }) => {
    const { displayField } = definition as { displayField?: string }
    const found = { layerId: layerInfo?.id ?? null, url, name, placeholder: '' }
    const fields = { searchFields: [], displayField: displayField ?? '', exactMatch: false }
    take({ ...found, ...fields, searchInCurrentMapExtent: false, ...defaults, type: 'query' }, definition)
  })
}
