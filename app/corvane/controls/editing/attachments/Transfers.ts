import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import jsapi from '../../../nls/jsapi'
import KeptFile from '../../../unsaved/KeptFile'
import { preview } from './attachmentEntry'
import Upload, { news, type Place } from './Upload'

const texts = jsapi.widgets.attachmentEditor
const { saving } = jsapi.widgets.editor

interface Failure {
  text: string
  tryAgain?: () => void
}

const template = `
<div>
  <div role="status" data-attach-point="progress"></div>
  <div role="alert" data-attach-point="error"></div>
</div>`

/** Lists the files that are being uploaded to a feature, or wait until it is saved, and everything that failed. */
export default class Transfers extends Control {
  #place: Place | undefined
  /** Files for a feature that isn't saved yet. */
  #waiting: { file: KeptFile; feature: Graphic }[] = []
  #failures = new Set<Failure>()

  constructor() {
    super({ template })
    this.own(news.on('change', () => this.#tell()))
  }

  add(file: File, feature: Graphic): void {
    const kept = new KeptFile(file)
    if (this.#place) new Upload(kept, this.#place)
    else this.#waiting.push({ file: kept, feature })
    this.#tell()
  }

  /** Discards files that were selected for another unsaved feature. */
  show(feature?: Graphic | null, place?: Place): void {
    this.#place = place
    for (const entry of this.#waiting) if (feature && entry.feature !== feature) this.#drop(entry.file)
    this.#tell()
  }

  /** Returns the files that wait for their feature, and forgets them: the caller has to upload them. */
  takeWaiting(): KeptFile[] {
    const files = this.waiting
    this.#waiting = []
    this.#tell()
    return files
  }

  get waiting(): KeptFile[] {
    return this.#waiting.map(({ file }) => file)
  }

  fail(text: string, error: unknown, tryAgain?: () => void): void {
    const { message, details } = error as { message?: string; details?: string[] }
    this.#failures.add({ text: `${text} ${message || details?.[0] || texts.NLS_error}`, tryAgain })
    this.#tell()
  }

  /** Removes errors that the user has seen and can't retry. */
  forgetRead(): void {
    for (const failure of this.#failures) if (!failure.tryAgain) this.#failures.delete(failure)
    for (const upload of Upload.of(this.#place)) if (upload.isRefused) upload.giveUp()
    this.#tell()
  }

  #drop(file: KeptFile): void {
    this.#waiting = this.#waiting.filter((entry) => entry.file !== file)
    void file.forget()
  }

  #tell(): void {
    const uploads = Upload.of(this.#place)
    const running = uploads.filter(({ failure }) => !failure)
    this.attached('progress').replaceChildren(
      ...this.waiting.map((file) => this.#waitingRow(file)),
      ...running.map((upload) => sendingRow(upload)),
    )
    this.attached('error').replaceChildren(
      ...uploads.filter(({ failure }) => failure).map((upload) => this.#uploadRow(upload)),
      ...[...this.#failures].map((failure) => this.#failureRow(failure)),
    )
  }

  #waitingRow(kept: KeptFile): HTMLElement {
    const row = fileRow(kept, texts.NLS_waiting)
    row.append(this.#button(saving.NLS_discard, () => this.#drop(kept)))
    return row
  }

  #uploadRow(upload: Upload): HTMLElement {
    const { failure: text, isRefused } = upload
    const tryAgain = isRefused ? undefined : () => void upload.send()
    return this.#problemRow(text, tryAgain, () => upload.giveUp(), tryAgain && saving.NLS_discard)
  }

  #failureRow(failure: Failure): HTMLElement {
    const { text, tryAgain } = failure
    const end = () => this.#failures.delete(failure)
    const again = () => {
      end()
      tryAgain!()
    }
    return this.#problemRow(text, tryAgain && again, end)
  }

  #problemRow(
    textContent: string,
    tryAgain: (() => void) | undefined,
    dismiss: () => void,
    dismissText = texts.NLS_dismiss,
  ): HTMLElement {
    const row = make('div', 'failure')
    row.append(make('span', '', { textContent }))
    if (tryAgain) row.append(this.#button(texts.NLS_tryAgain, tryAgain))
    row.append(this.#button(dismissText, dismiss))
    return row
  }

  #button(textContent: string, act: () => void): HTMLElement {
    const button = make('button', '', { type: 'button', textContent })
    button.addEventListener('click', (event) => {
      if (isSecondClick(event)) return
      act()
      this.#tell()
    })
    return button
  }
}

function sendingRow({ file }: Upload): HTMLElement {
  const row = fileRow(file, texts.NLS_sending)
  row.append(make('progress', '', { ariaLabel: row.textContent }))
  return row
}

function fileRow({ file }: KeptFile, text: string): HTMLElement {
  const row = make('div', 'upload')
  row.append(preview(file), make('span', 'name', { textContent: substitute({ name: file.name }, text) }))
  return row
}
