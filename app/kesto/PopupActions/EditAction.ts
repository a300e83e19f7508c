import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type BaseWidget from '../BaseWidget'
import findEditedLayers from '../findEditedLayers'
import type { LayerNames } from '../findStoredLayers'
import { loadDefaults, loadWidgetManifest, tryLoadWidgetConfig } from '../widgetResources'
import type { PopupEvent } from './PopupAction'
import WidgetAction, { type ActionOptions } from './WidgetAction'

interface EditWidget extends BaseWidget {
  reClickMap(event: PopupEvent): void
}

interface EditConfig {
  /** The editable layers. Without this list, there are none. If it is empty, their services decide. */
  editor?: { layerInfos?: { featureLayer: LayerNames }[] }
}

/** Opens the edit widget with the selected feature, as if the user had clicked it there. */
export default class EditAction extends WidgetAction {
  constructor(options: ActionOptions) {
    super(options, 'Edit', kestoNls.popupManager.edit, 'edit')
  }

  get editWidgetState() {
    return this.widgetState
  }

  get editBtn() {
    return this.button
  }

  protected async canActOn(feature: Graphic): Promise<boolean> {
    const layer = feature.getLayer() as FeatureLayer | null
    if (!layer?.isEditable?.()) return false
    const widget = await loadWidgetManifest({ ...this.widgetState! })
    const config = (await tryLoadWidgetConfig(widget)) as EditConfig | undefined
    // Complete the configuration as the widget does.
    const { editor } = config?.editor ? config : ((await loadDefaults(widget, {})) as EditConfig)
    const editableLayers = editor?.layerInfos
    if (!editableLayers?.length) return !!editableLayers && !!layer.url
    return findEditedLayers(editableLayers, this.map).includes(layer)
  }

  protected act(widget: BaseWidget, feature: Graphic, showEvent?: PopupEvent): void {
    if (!showEvent) return
    showEvent.mapPoint = showEvent.target.location
    showEvent.graphic = feature
    ;(widget as EditWidget).reClickMap(showEvent)
  }
}
