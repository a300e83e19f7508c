import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import FeaturelayerSourcePopup, { type SourcePopupItem } from 'kesto/controls/_FeaturelayerSourcePopup'
import type { LayerChooserOptions } from 'kesto/controls/LayerChooserFromMap'

interface Surroundings {
  map: CorvaneMap
  appConfig: LiveAppConfig
  nls: { setDataSource: string }
}

/** Lets the user choose a layer; one of the map brings the clause that it is filtered by there. */
export default function chooseSource(
  { map, appConfig, nls }: Surroundings,
  take: (item: SourcePopupItem, clause: string | null) => void,
): FeaturelayerSourcePopup {
  const popup = new FeaturelayerSourcePopup({
    titleLabel: nls.setDataSource,
    controlArgs: {
      multiple: false,
      createMapResponse: map.webMapResponse as LayerChooserOptions['createMapResponse'],
      portalUrl: appConfig.portalUrl,
      style: { height: '100%' },
    },
  })
  popup.on('ok', (item) => {
    const layer = popup.getSelectedRadioType() === 'map' ? item.layerInfo?.layerObject : null
    popup.close()
    take(item, layer?.getDefinitionExpression?.() || null)
  })
  popup.on('cancel', () => popup.close())
  return popup
}
