import LayerChooserFromMap from 'kesto/controls/LayerChooserFromMap'
import EntryEditor from 'kesto/EntryEditor'
import { splitLayerUrl, updateFromWebMap } from 'kesto/places/layerDetails'
import type { NearMeSearchLayer } from '../NearMeConfig'

/** Selects any of the map's feature layers that come from a service. */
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
    const selected = this.chooser.getSelectedItems().map(({ url, layerInfo: { id, title, layerObject } }) => {
      const { geometryType } = layerObject as { geometryType?: string }
      return { ...splitLayerUrl(url), geometryType, id, title }
    })
    return updateFromWebMap(this.map, selected)
  }
}
