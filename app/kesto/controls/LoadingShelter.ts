import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import makeSiblingsInert from 'toolkit/makeSiblingsInert'
import './css/loading.css'

const template = `
<div class="kesto-loading-shelter" role="status">
  <div class="loading-box">
    <div class="kesto-loading" data-attach-point="loadingImg"></div>
    <span data-attach-point="textNode">\${loading}</span>
  </div>
</div>`

interface Options {
  hidden?: boolean
  showLoading?: boolean
  loadingText?: string | null
}

/** Covers its parent while something is in progress. */
export default class LoadingShelter extends Control {
  declaredClass = 'kesto.controls.LoadingShelter'
  hidden: boolean
  private textNode = this.attached('textNode')
  #inertHandle?: Handle

  constructor(
    { hidden = false, showLoading = true, loadingText }: Options = {},
    node?: HTMLElement | string,
  ) {
    super({ template, texts: kestoNls.loadingShelter }, node)
    this.hidden = hidden
    if (hidden) this.domNode.style.display = 'none'
    if (!showLoading) this.attached('loadingImg').hidden = true
    if (typeof loadingText === 'string') this.textNode.textContent = loadingText
    this.own({ remove: () => this.#inertHandle?.remove() })
  }

  show(text?: string): void {
    if (!this.hidden || this.destroyed) return
    if (typeof text === 'string') this.textNode.textContent = text
    this.domNode.style.display = ''
    this.hidden = false
    this.#inertHandle = makeSiblingsInert(this.domNode)
  }

  hide(): void {
    if (this.hidden || this.destroyed) return
    this.domNode.style.display = 'none'
    this.hidden = true
    this.#inertHandle?.remove()
  }
}
