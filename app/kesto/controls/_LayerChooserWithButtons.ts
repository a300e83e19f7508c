import Control from 'toolkit/Control'
import setAriaDisabled from '../utils/setAriaDisabled'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type LayerChooserFromMap from './LayerChooserFromMap'
import type { LayerChooserItem } from './LayerChooserFromMap'
import './css/layerSource.css'

const template = `
<div>
  <div class="layer-chooser" data-attach-point="chooserNode"></div>
  <div class="footer">
    <button type="button" class="kesto-btn" data-attach-point="okButton">\${ok}</button>
    <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="cancelButton">\${cancel}</button>
  </div>
</div>`

/** Lets the user select layers of the map, and confirm or cancel with buttons. */
export default class LayerChooserWithButtons extends Control<{
  ok: [items: LayerChooserItem[]]
  cancel: []
}> {
  private okButton = this.attached('okButton')

  constructor(
    private chooser: LayerChooserFromMap,
    options: WidgetOptions = {},
    node?: HTMLElement | string | null,
  ) {
    super({ template, texts: kestoNls.common, baseClass: 'kesto-layer-chooser-with-buttons' }, node)
    applyWidgetOptions(this, options)
    this.own(chooser).placeAt(this.attached('chooserNode'))
    this.own(chooser.on('tree-click', () => this.updateOkButton()))
    this.listen(this.okButton, 'click', () => {
      const items = this.getSelectedItems()
      if (items.length) this.emit('ok', items)
    })
    this.listen(this.attached('cancelButton'), 'click', () => this.emit('cancel'))
    this.updateOkButton()
  }

  override startup(): void {
    super.startup()
    this.chooser.startup()
  }

  getSelectedItems(): LayerChooserItem[] {
    return this.chooser.getSelectedItems()
  }

  private updateOkButton(): void {
    setAriaDisabled(this.okButton, !this.getSelectedItems().length)
  }
}
