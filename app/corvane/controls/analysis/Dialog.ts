import Control from 'toolkit/Control'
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

/** A dialog that keeps what it holds while it is hidden. */
export default class Dialog extends Control<{ show: object; hide: object }> {
  declare domNode: HTMLDialogElement

  constructor(readonly title: string) {
    super({ template, texts: { title, close: jsapi.common.close } })
    this.listen(this.domNode, 'close', () => this.emit('hide', {}))
    this.listen(this.attached('closeNode'), 'click', () => this.hide())
    document.body.append(this.domNode)
  }

  show(): void {
    if (this.domNode.open) return
    this.domNode.showModal()
    this.emit('show', {})
  }

  hide(): void {
    this.domNode.close()
  }
}
