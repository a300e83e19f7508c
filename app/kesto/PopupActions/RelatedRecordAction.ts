import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type BaseWidget from '../BaseWidget'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import WidgetAction, { type ActionOptions } from './WidgetAction'

interface AttributeTable extends BaseWidget {
  showRelatedRecordsFromPopup(layerInfo: LayerInfo, objectIds: unknown[]): void
}

/** Opens the attribute table with the records that are related to the selected feature. */
export default class RelatedRecordAction extends WidgetAction {
  layerInfos?: LayerInfos

  constructor(options: ActionOptions) {
    super(options, 'AttributeTable', kestoNls.popupManager.showRelatedRecords, 'relationship')
    const { map } = options
    LayerInfos.getInstance(map, map.itemInfo).then(
      (layerInfos) => {
        this.layerInfos = layerInfos
      },
      (error) => console.error(error),
    )
  }

  get attrWidgetState() {
    return this.widgetState
  }

  get showRelatedRecordBtn() {
    return this.button
  }

  protected async canActOn(feature: Graphic): Promise<boolean> {
    const layer = feature.getLayer() as FeatureLayer | null
    const layerInfo = layer?.relationships?.length ? this.layerInfos?.getLayerInfoById(layer.id) : undefined
    return !!layerInfo && (await layerInfo.getRelatedTableInfoArray()).length > 0
  }

  protected act(widget: BaseWidget, feature: Graphic): void {
    const layer = feature.getLayer() as FeatureLayer
    const layerInfo = this.layerInfos?.getLayerInfoById(layer.id)
    if (layerInfo)
      (widget as AttributeTable).showRelatedRecordsFromPopup(layerInfo, [
        feature.attributes[layer.objectIdField],
      ])
  }
}
