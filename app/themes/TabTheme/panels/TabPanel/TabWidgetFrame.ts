import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import { stripHTML } from 'toolkit/html'

const template = `
<section>
  <div class="title" data-attach-point="titleNode">
    <h2 class="title-label" data-attach-point="titleLabelNode"></h2>
    <span class="title-angle"></span>
  </div>
  <div class="kesto-container" data-attach-point="containerNode"></div>
</section>`

/** Shows a widget on a card, with the widget's name on the card's tab. */
export default class TabWidgetFrame extends BaseWidgetFrame {
  titleNode = this.attached('titleNode')
  titleLabelNode = this.attached('titleLabelNode')

  constructor({ label }: { label: string }) {
    super({ template, baseClass: 'tab-widget-frame' })
    // Keyboard users can scroll the text even if nothing in the widget can be focused.
    this.containerNode.tabIndex = 0
    this.setLabel(label)
  }

  override setLabel(label: string): void {
    this.titleLabelNode.textContent = this.titleLabelNode.title = this.domNode.ariaLabel = stripHTML(label)
  }
}
