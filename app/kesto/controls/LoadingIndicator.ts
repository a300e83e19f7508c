import Control from 'toolkit/Control'
import './css/loading.css'

const template = `
<div class="kesto-loading-indicator" role="status">
  <div class="loading-section"><div class="kesto-loading"></div></div>
</div>`

/** A loading animation at the center of its parent. */
export default class LoadingIndicator extends Control {
  declaredClass = 'kesto.controls.LoadingIndicator'
  hidden: boolean

  constructor(options: { hidden?: boolean } = {}, node?: HTMLElement | string) {
    super({ template }, node)
    this.hidden = options.hidden === true
    if (this.hidden) this.hide()
  }

  show(): void {
    this.domNode.style.display = 'block'
  }

  hide(): void {
    this.domNode.style.display = 'none'
  }
}
