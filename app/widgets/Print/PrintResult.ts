import type { CancellablePromise } from 'corvane/request'
import type DataFile from 'corvane/tasks/DataFile'
import Control from 'toolkit/Control'
import parseUrl from 'toolkit/parseUrl'
import type texts from './nls/strings.json'

export interface PrintResultOptions {
  /** The number of the print. */
  count: string
  icon: string
  docName: string
  title: string
  fileHandle: CancellablePromise<DataFile>
  nls: typeof texts
}

const template = `
<li title="\${title}">
  <a data-attach-point="linkNode">
    <b>\${count}.</b>
    <img src="\${icon}" alt="">
    <span class="progress" data-attach-point="progressNode">\${nls.creatingPrint}<progress aria-label="\${nls.creatingPrint}"></progress></span>
    <b class="name" dir="auto" data-attach-point="nameNode" hidden>\${docName}</b>
    <span class="error" data-attach-point="errorNode" hidden>
      <b>\${nls.printError}</b> <span class="kesto-icon kesto-icon-error"></span>
      <span class="reason" data-attach-point="reasonNode"></span>
    </span>
  </a>
</li>`

/** A print in progress, and then a link to its file, or the error. */
export default class PrintResult extends Control {
  /** The URL of the printed file. */
  url = ''

  constructor({ fileHandle, ...texts }: PrintResultOptions) {
    super({ template, texts })
    this.own({ remove: () => fileHandle.cancel() })
    fileHandle.then(
      (file) => this._onPrintComplete(file),
      (error) => this.destroyed || this._onPrintError(error),
    )
  }

  _onPrintComplete(file: DataFile | null): void {
    const url = file?.url ? parseUrl(file.url) : null
    if (!url || !/^https?:$/.test(url.protocol)) {
      this._onPrintError(null)
      return
    }
    this.url = url.href
    Object.assign(this.attached('linkNode'), { href: this.url, target: '_blank', rel: 'noopener' })
    this.finish('nameNode', 'printResultHover')
  }

  _onPrintError(error: { message?: string; details?: string[] | string } | null): void {
    console.error(error ?? 'The print service returned no file URL.')
    const details = [error?.details ?? []].flat().filter(Boolean)
    const reason = details.join(' ') || error?.message || ''
    this.domNode.title = this.attached('reasonNode').textContent = reason
    this.finish('errorNode', 'printResultError')
  }

  private finish(nodeName: string, className: string): void {
    this.attached('progressNode').hidden = true
    this.attached(nodeName).hidden = false
    this.domNode.classList.add(className)
  }
}
