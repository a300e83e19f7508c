import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from './AppConfig'
import type LayerSourcePopup from './controls/_LayerSourcePopup'
import type { LayerSourcePopupOptions, SourcePopupItem } from './controls/_LayerSourcePopup'
import type { LayerChooserOptions } from './controls/LayerChooserFromMap'

interface DialogOptions {
  map: CorvaneMap
  appConfig: LiveAppConfig
  title: string
  /** Also offers the map's tables, in the dialog for feature layers. */
  showTable?: boolean
}

/**
 * Opens a dialog in which the user of a settings page selects a layer from the map, from the portal, or by URL. For a
 * layer of the map, `onSelect` also gets its filter.
 */
export default function selectLayer(
  SourcePopup: new (options: LayerSourcePopupOptions) => LayerSourcePopup,
  { map, appConfig, title, showTable }: DialogOptions,
  onSelect: (item: SourcePopupItem, clause: string | null) => void,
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
    onSelect(item, layer?.getDefinitionExpression?.() || null)
  })
  return popup
}
