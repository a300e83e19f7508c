import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import openModal from 'toolkit/openModal'
import jsapi from '../../nls/jsapi'
import './css/closeIcon.css'
import './css/dialog.css'

const template = `
<dialog class="corvaneAnalysisDialog" aria-label="\${title}">
  <header>
    <h2 dir="auto">\${title}</h2>
    <button type="button" class="corvaneAnalysisCloseIcon" title="\${close}" aria-label="\${close}" data-attach-point="closeNode"></button>
  </header>
  <div class="content" data-attach-point="containerNode"></div>
</dialog>`

/** A dialog that keeps its content while it is hidden. */
export default class Dialog extends Control<{ show: object; hide: object }> {
  declare domNode: HTMLDialogElement
  #modal?: Handle

  constructor(readonly title: string) {
    super({ template, texts: { title, close: jsapi.common.close } })
    this.listen(this.attached('closeNode'), 'click', () => this.hide())
    this.own({ remove: () => this.#modal?.remove() })
    document.body.append(this.domNode)
  }

  show(): void {
    if (this.domNode.open) return
    this.#modal = openModal(this.domNode, () => this.hide())
    this.emit('show', {})
  }

  hide(): void {
    if (!this.domNode.open) return
    this.#modal?.remove()
    this.emit('hide', {})
  }
}
