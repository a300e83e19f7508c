import portalUrlUtils from '../portalUrlUtils'
import type { WidgetOptions } from '../utils/widgetOptions'
import type BasicServiceChooserContent from './_BasicServiceChooserContent'
import type LayerChooserWithButtons from './_LayerChooserWithButtons'
import type ServiceChooserFromPortal from './_ServiceChooserFromPortal'
import SourcePicker, { type SourceItem } from './_SourcePicker'
import type { LayerChooserItem, LayerChooserOptions } from './LayerChooserFromMap'

export interface LayerSourceOptions extends WidgetOptions {
  multiple?: boolean
  showTable?: boolean
  /** The map and the item that it was created from. */
  createMapResponse?: LayerChooserOptions['createMapResponse']
  portalUrl?: string
}

/** A selected layer. One from the map also has its `LayerInfo`. */
export interface LayerSourceItem extends SourceItem {
  layerInfo?: LayerChooserItem['layerInfo']
}

/** Lets the user select layers from the map, from a portal item, or by the URL of a service. */
export default abstract class LayerSource extends SourcePicker<LayerSourceItem> {
  constructor(
    readonly flcMap: LayerChooserWithButtons,
    readonly flcPortal: ServiceChooserFromPortal,
    readonly flcUrl: BasicServiceChooserContent,
    { portalUrl = '', id, class: className, style }: LayerSourceOptions,
    node?: HTMLElement | string | null,
  ) {
    const texts = kestoNls.featureLayerSource
    super(
      {
        map: { label: texts.selectFromMap, tip: texts.selectLayer, chooser: flcMap },
        portal: {
          label: portalUrlUtils.isOnline(portalUrl) ? texts.selectFromOnline : texts.selectFromPortal,
          tip: texts.chooseItem,
          nextTip: texts.chooseLayer,
          chooser: flcPortal,
        },
        url: { label: texts.serviceUrl, tip: texts.setServiceUrl, chooser: flcUrl },
      },
      { label: texts.way, id, class: className, style },
      node,
    )
    this.domNode.classList.add('kesto-layer-source')
  }
}
