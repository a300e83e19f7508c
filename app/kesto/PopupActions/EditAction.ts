import type Graphic from 'corvane/graphic'
import { isSameAddress } from 'corvane/urlUtils'
import type BaseWidget from '../BaseWidget'
import { loadWidgetManifest, tryLoadWidgetConfig } from '../widgetResources'
import type { PopupEvent } from './PopupAction'
import WidgetAction, { type ActionOptions } from './WidgetAction'

interface EditWidget extends BaseWidget {
  reClickMap(event: PopupEvent): void
}

interface EditConfig {
  /** Without a list nothing can be edited, with an empty one every layer of a service that allows it. */
  editor?: { layerInfos?: { featureLayer: { id?: string; url?: string } }[] }
}

interface EditableLayer {
  id: string
  url: string | null
  isEditable?(): boolean
}

/** Opens the edit widget on the selected feature, as if it had been clicked there. */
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
    const layer = feature.getLayer() as EditableLayer | null
    if (!layer?.isEditable?.()) return false
    const { id, url } = layer
    const widget = await loadWidgetManifest({ ...this.widgetState! })
    const { editor } = ((await tryLoadWidgetConfig(widget)) ?? {}) as EditConfig
    const chosen = editor?.layerInfos
    if (!chosen?.length) return !!chosen && !!url
    return chosen.some(({ featureLayer: wanted }) =>
      wanted.id ? wanted.id === id : isSameAddress(wanted.url, url),
    )
  }

  protected act(widget: BaseWidget, feature: Graphic, showEvent?: PopupEvent): void {
    if (!showEvent) return
    showEvent.mapPoint = showEvent.target.location
    showEvent.graphic = feature
    ;(widget as EditWidget).reClickMap(showEvent)
  }
}
