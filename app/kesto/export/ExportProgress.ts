import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { getOverlayContainer } from 'toolkit/openModal'
import { localizeNumber } from '../utils/texts'
import './exportProgress.css'

const template = `
<div class="kesto-export-progress" role="group" aria-label="\${exporting}">
  <span class="file-name"><bdi data-attach-point="nameNode"></bdi></span>
  <progress data-attach-point="bar" aria-label="\${exporting}"></progress>
  <span class="count"><bdi data-attach-point="countNode"></bdi></span>
  <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="cancelButton">\${cancel}</button>
</div>`

interface Options {
  fileName: string
  onCancel: () => void
}

/** Shows the progress of an export in the window's corner. */
export default class ExportProgress extends Control {
  private bar = this.attached<HTMLProgressElement>('bar')
  private countNode = this.attached('countNode')
  private doneCount = 0
  private total: number | null = null

  constructor({ fileName, onCancel }: Options) {
    super({ template, texts: kestoNls.exportTo })
    this.attached('nameNode').textContent = fileName
    this.listen(this.attached('cancelButton'), 'click', onCancel)
  }

  /** If there are several exports, they are shown one above the other. */
  show(): void {
    const corner =
      document.querySelector<HTMLElement>('.kesto-exports') ?? make('div', 'kesto-exports toolkit-notices')
    getOverlayContainer().append(corner)
    this.placeAt(corner)
  }

  setTotal(total: number): void {
    this.total = total
    this.update()
  }

  advance(count: number): void {
    this.doneCount += count
    this.update()
  }

  private update(): void {
    const { doneCount, total } = this
    if (!total) return
    this.bar.max = total
    this.bar.value = doneCount
    this.countNode.textContent = kestoNls.exportTo.progress
      .replace('${done}', localizeNumber(doneCount) ?? '')
      .replace('${total}', localizeNumber(total) ?? '')
  }
}
