import Transparency from 'kesto/controls/_Transparency'
import Control from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'

const template = `
<div class="popup-menu-transparency-body" hidden>
  <div class="label" aria-hidden="true">
    <span class="label-left">\${itemOpaque}</span>
    <span class="label-right">\${itemTransparent}</span>
  </div>
  <div data-attach-point="transparencyBody"></div>
</div>`

/** The transparency slider in a layer's menu. It also fires "change" while it is dragged. */
export default class TransparencyPanel extends Control<{ change: number }> {
  transHorizSlider: Transparency

  constructor(nls: Texts) {
    super({ template, texts: nls })
    this.transHorizSlider = this.own(new Transparency({}, this.attached('transparencyBody')))
    this.transHorizSlider.on('change', (opacity) => {
      // While it is hidden, it only follows the layer.
      if (!this.domNode.hidden) this.emit('change', 1 - opacity)
    })
    this.listen(this.domNode, 'click', (event) => event.stopPropagation())
  }

  show(opacity: number): void {
    this.transHorizSlider.setAlpha(opacity)
    this.domNode.hidden = false
    this.transHorizSlider.opacitySlider.focus({ preventScroll: true })
  }
}
