import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import jsapi from '../../../nls/jsapi'
import StoredFile from '../../../unsaved/StoredFile'
import { createPreview } from './createAttachmentEntry'
import Upload, { type UploadTarget, uploadEvents } from './Upload'

const texts = jsapi.widgets.attachmentEditor
const { saving: savingTexts } = jsapi.widgets.editor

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
  #target: UploadTarget | undefined
  /** Files for a feature that isn't saved yet. */
  #pending: { file: StoredFile; feature: Graphic }[] = []
  #failures = new Set<Failure>()

  constructor() {
    super({ template })
    this.own(uploadEvents.on('change', () => this.#update()))
  }

  add(file: File, feature: Graphic): void {
    const storedFile = new StoredFile(file)
    if (this.#target) new Upload(storedFile, this.#target)
    else this.#pending.push({ file: storedFile, feature })
    this.#update()
  }

  /** Discards files that were selected for another unsaved feature. */
  show(feature?: Graphic | null, target?: UploadTarget): void {
    this.#target = target
    for (const entry of this.#pending) if (feature && entry.feature !== feature) this.#discard(entry.file)
    this.#update()
  }

  /** Returns the files that wait for their feature, and forgets them: the caller has to upload them. */
  takePendingFiles(): StoredFile[] {
    const files = this.pendingFiles
    this.#pending = []
    this.#update()
    return files
  }

  get pendingFiles(): StoredFile[] {
    return this.#pending.map(({ file }) => file)
  }

  addFailure(text: string, error: unknown, tryAgain?: () => void): void {
    const { message, details } = error as { message?: string; details?: string[] }
    this.#failures.add({ text: `${text} ${message || details?.[0] || texts.NLS_error}`, tryAgain })
    this.#update()
  }

  /** Removes errors that the user has seen and can't retry. */
  clearSeenErrors(): void {
    for (const failure of this.#failures) if (!failure.tryAgain) this.#failures.delete(failure)
    for (const upload of Upload.findFor(this.#target)) if (upload.isRejected) upload.dispose()
    this.#update()
  }

  #discard(file: StoredFile): void {
    this.#pending = this.#pending.filter((entry) => entry.file !== file)
    void file.delete()
  }

  #update(): void {
    const uploads = Upload.findFor(this.#target)
    const running = uploads.filter(({ failure }) => !failure)
    this.attached('progress').replaceChildren(
      ...this.pendingFiles.map((file) => this.#createPendingRow(file)),
      ...running.map((upload) => createProgressRow(upload)),
    )
    this.attached('error').replaceChildren(
      ...uploads.filter(({ failure }) => failure).map((upload) => this.#createUploadRow(upload)),
      ...[...this.#failures].map((failure) => this.#createFailureRow(failure)),
    )
  }

  #createPendingRow(file: StoredFile): HTMLElement {
    const row = createFileRow(file, texts.NLS_waiting)
    row.append(this.#createButton(savingTexts.NLS_discard, () => this.#discard(file)))
    return row
  }

  #createUploadRow(upload: Upload): HTMLElement {
    const { failure: text, isRejected } = upload
    const tryAgain = isRejected ? undefined : () => void upload.send()
    return this.#createErrorRow(text, tryAgain, () => upload.dispose(), tryAgain && savingTexts.NLS_discard)
  }

  #createFailureRow(failure: Failure): HTMLElement {
    const { text, tryAgain } = failure
    const dismiss = () => this.#failures.delete(failure)
    const retry = () => {
      dismiss()
      tryAgain!()
    }
    return this.#createErrorRow(text, tryAgain && retry, dismiss)
  }

  #createErrorRow(
    textContent: string,
    tryAgain: (() => void) | undefined,
    dismiss: () => void,
    dismissText = texts.NLS_dismiss,
  ): HTMLElement {
    const row = make('div', 'failure')
    row.append(make('span', '', { textContent }))
    if (tryAgain) row.append(this.#createButton(texts.NLS_tryAgain, tryAgain))
    row.append(this.#createButton(dismissText, dismiss))
    return row
  }

  #createButton(textContent: string, onClick: () => void): HTMLElement {
    const button = make('button', '', { type: 'button', textContent })
    button.addEventListener('click', (event) => {
      if (isSecondClick(event)) return
      onClick()
      this.#update()
    })
    return button
  }
}

function createProgressRow({ file }: Upload): HTMLElement {
  const row = createFileRow(file, texts.NLS_sending)
  row.append(make('progress', '', { ariaLabel: row.textContent }))
  return row
}

function createFileRow({ file }: StoredFile, text: string): HTMLElement {
  const row = make('div', 'upload')
  row.append(
    createPreview(file),
    make('span', 'name', { textContent: substitute({ name: file.name }, text) }),
  )
  return row
}
