import type { Texts } from 'toolkit/i18n'
import BaseWidgetSetting from './BaseWidgetSetting'
import Popup from './controls/Popup'

export interface EntryDialogOptions {
  title: string
  width: number
  /** Called by the OK button. Saves the entry, and closes the dialog if that succeeded. */
  onOk(): void
  onClose?(): void
}

type DialogTexts = Texts & Record<'ok' | 'cancel', string>

/** Base class for editing one entry of a settings page's list, in its own dialog. */
export default class EntryEditor<Nls extends DialogTexts = DialogTexts> extends BaseWidgetSetting<Nls> {
  /** Set by the dialog that shows this. */
  popup?: Popup

  /** Opens the dialog. Its OK button is disabled until `allowOk` enables it. */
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
