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

/** Chooses a layer from the map, the portal or by its address, as a source with nothing set yet. */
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
