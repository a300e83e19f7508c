import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from './AppConfig'
import type LayerSourcePopup from './controls/_LayerSourcePopup'
import type { LayerSourcePopupOptions, SourcePopupItem } from './controls/_LayerSourcePopup'
import type { LayerChooserOptions } from './controls/LayerChooserFromMap'

interface Choice {
  map: CorvaneMap
  appConfig: LiveAppConfig
  title: string
  /** Also tables of the map, in the dialog for feature layers. */
  showTable?: boolean
}

/**
 * Has the user of a settings page choose a layer from the map, the portal or by its address, in one of the dialogs
 * for that. A layer of the map brings the clause that it is filtered by there.
 */
export default function chooseLayer(
  SourcePopup: new (options: LayerSourcePopupOptions) => LayerSourcePopup,
  { map, appConfig, title, showTable }: Choice,
  take: (item: SourcePopupItem, clause: string | null) => void,
): LayerSourcePopup {
  const popup = new SourcePopup({
    title,
    controlArgs: {
      multiple: false,
      showTable,
      createMapResponse: map.webMapResponse as LayerChooserOptions['createMapResponse'],
      portalUrl: appConfig.portalUrl,
      style: { height: '100%' },
    },
  })
  popup.on('cancel', () => popup.close())
  popup.on('ok', (item) => {
    const layer = popup.getSelectedRadioType() === 'map' ? item.layerInfo?.layerObject : null
    popup.close()
    take(item, layer?.getDefinitionExpression?.() || null)
  })
  return popup
}
