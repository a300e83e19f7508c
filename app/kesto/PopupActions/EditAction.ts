import type Graphic from 'corvane/graphic'
import type BaseWidget from '../BaseWidget'
import type { PopupEvent } from './PopupAction'
import WidgetAction, { type ActionOptions } from './WidgetAction'

interface EditWidget extends BaseWidget {
  reClickMap(event: PopupEvent): void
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
    const layer = feature.getLayer() as { isEditable?(): boolean } | null
    return !!layer?.isEditable?.()
  }

  protected act(widget: BaseWidget, feature: Graphic, showEvent?: PopupEvent): void {
    if (!showEvent) return
    showEvent.mapPoint = showEvent.target.location
    showEvent.graphic = feature
    ;(widget as EditWidget).reClickMap(showEvent)
  }
}
