import LayerChooserFromMap from 'kesto/controls/LayerChooserFromMap'
import EntryEditor from 'kesto/EntryEditor'
import { layerDetails } from 'kesto/places/layerDetails'
import type { NearMeSearchLayer } from '../NearMeConfig'

/** Chooses any of the map's layers that a service answers for. */
export default class LayerChooser extends EntryEditor {
  static override baseClass = 'kesto-widget-nearme-setting'

  private chooser!: LayerChooserFromMap

  override startup(): void {
    super.startup()
    this.chooser = new LayerChooserFromMap({
      multiple: true,
      showLayerTypes: ['FeatureLayer'],
      createMapResponse: this.map.webMapResponse as never,
      filter: LayerChooserFromMap.createFeaturelayerFilter(),
    })
    this.own(this.chooser).placeAt(this).startup()
    this.chooser.on('tree-click', () => this.allowOk(this.chooser.getSelectedItems().length > 0))
  }

  getSearchLayers(): NearMeSearchLayer[] {
    return this.chooser.getSelectedItems().map(({ url, layerInfo }) => {
      const baseURL = url.slice(0, url.lastIndexOf('/') + 1)
      const layerId = url.slice(baseURL.length)
      const { geometryType } = layerInfo.layerObject as { geometryType?: string }
      const details = layerDetails(this.map, { baseURL, layerId, title: layerInfo.title })
      return { url, geometryType, layerId, baseURL, ...details }
    })
  }
}
