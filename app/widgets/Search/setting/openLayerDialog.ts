import type CorvaneMap from 'corvane/map'
import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type { LayerSourceOptions } from 'kesto/controls/_LayerSource'
import { type LayerSource, usual } from '../SearchConfig'
import type texts from './nls/strings.json'

/** Chooses a layer from the map, the portal or by its address, as a source with nothing set yet. */
export default function openLayerDialog(
  nls: typeof texts,
  { webMapResponse }: CorvaneMap,
  portalUrl: string | undefined,
  take: (source: LayerSource, description: object) => void,
): FeaturelayerSourcePopup {
  const createMapResponse = webMapResponse as LayerSourceOptions['createMapResponse']
  const popup = new FeaturelayerSourcePopup({
    titleLabel: nls.setLayerSource,
    controlArgs: { multiple: false, createMapResponse, portalUrl, style: 'height: 100%' },
  })
  popup.on('cancel', () => popup.close())
  popup.on('ok', ({ name = '', url, definition, layerInfo }) => {
    popup.close()
    const { displayField } = definition as { displayField?: string }
    const found = { layerId: layerInfo?.id ?? null, url, name, placeholder: '' }
    const fields = { searchFields: [], displayField: displayField ?? '', exactMatch: false }
    take({ ...found, ...fields, searchInCurrentMapExtent: false, ...usual, type: 'query' }, definition)
  })
  return popup
}
