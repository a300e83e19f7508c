import type { Texts } from 'toolkit/i18n'
import BaseWidgetSetting from './BaseWidgetSetting'
import Popup from './controls/Popup'

export interface EntryDialogOptions {
  title: string
  width: number
  /** Takes the entry, and closes the dialog when that went well. */
  onOk(): void
  onClose?(): void
}

type Words = Texts & Record<'ok' | 'cancel', string>

/** Base of what edits one entry of a settings page's list, in a dialog of its own. */
export default class EntryEditor<Nls extends Words = Words> extends BaseWidgetSetting<Nls> {
  /** Set by the dialog that shows this. */
  popup?: Popup

  /** Until `allowOk` says otherwise, there is nothing to take. */
  openDialog({ title, width, onOk, onClose }: EntryDialogOptions): Popup {
    const { nls } = this
    const popup = new Popup({
      title,
      width,
      onClose,
      autoHeight: true,
      content: this,
      container: kestoConfig.mainPageId,
      buttons: [
        { label: nls.ok, onClick: onOk, disable: true },
        { label: nls.cancel, classNames: ['kesto-btn-vacation'] },
      ],
    })
    popup.domNode.classList.add('widget-setting-popup')
    popup.own(this)
    this.startup()
    return popup
  }

  protected override allowOk(isComplete: boolean): void {
    if (isComplete) this.popup?.enableButton(0)
    else this.popup?.disableButton(0)
  }
}
