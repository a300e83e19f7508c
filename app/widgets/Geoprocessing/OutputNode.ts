import Control from 'toolkit/Control'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type BaseResultRenderer from './BaseResultRenderer'
import type { GPParamConfig } from './GPWidgetConfig'

const template = `
<div>
  <div class="output-label" data-attach-point="labelNode"></div>
  <div class="renderer-container" data-attach-point="rendererNode"></div>
</div>`

/** One result with its label, which already appears while the result is loading. */
export default class OutputNode extends Control {
  labelNode = this.attached('labelNode')
  resultRenderer: BaseResultRenderer | null = null

  constructor(readonly param: GPParamConfig) {
    super({ template, baseClass: 'output-node' })
    const { label = '', tooltip } = param
    this.labelNode.title = tooltip || label
    showMarkup(this.labelNode, label)
  }

  show(renderer: BaseResultRenderer): void {
    this.resultRenderer = this.own(renderer).placeAt(this.attached('rendererNode'))
    renderer.startup()
  }

  addNote(textContent: string): void {
    this.domNode.append(make('div', 'note', { textContent }))
  }

  /** Shows that the result is loading. If that fails, shows the error and a button to try again. */
  loadResult<Result>(
    request: (signal: AbortSignal) => Promise<Result>,
    show: (result: Result) => void,
  ): void {
    void this.load(request, show, this.attached('rendererNode'))
  }
}
