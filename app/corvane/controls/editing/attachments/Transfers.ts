import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { type AttachmentInfo, attachmentAddress } from '../../../layers/features/attachments'
import jsapi from '../../../nls/jsapi'
import { preview } from './attachmentEntry'

const texts = jsapi.widgets.attachmentEditor

/** A stored feature, which files belong to. */
export interface Place {
  layer: FeatureLayer
  objectId: number
}

/** Without a place it waits for its feature to be stored. */
interface Upload {
  file: File
  feature: Graphic
  place?: Place
}

interface Failure {
  text: string
  tryAgain?: () => void
}

const template = `
<div>
  <div role="status" data-attach-point="progress"></div>
  <div role="alert" data-attach-point="error"></div>
</div>`

/** Files on their way, and what failed, whichever feature is shown by now. */
export default class Transfers extends Control<{ sent: { place: Place; info: AttachmentInfo; file: File } }> {
  #uploads = new Set<Upload>()
  #failures = new Set<Failure>()

  constructor() {
    super({ template })
  }

  add(file: File, feature: Graphic, place?: Place): void {
    const upload = { file, feature }
    this.#uploads.add(upload)
    if (place) void this.#send(upload, place)
    else this.#tell()
  }

  /** The feature that files wait for is stored now. */
  sendWaiting(place: Place): void {
    for (const upload of this.#uploads) if (!upload.place) void this.#send(upload, place)
  }

  /** What was chosen for another drawing goes with that one. */
  dropWaiting(feature: Graphic): void {
    for (const upload of this.#uploads)
      if (!upload.place && upload.feature !== feature) this.#uploads.delete(upload)
    this.#tell()
  }

  fail(text: string, error: unknown, tryAgain?: () => void): void {
    const { message, details } = error as { message?: string; details?: string[] }
    this.#failures.add({ text: `${text} ${message || details?.[0] || texts.NLS_error}`, tryAgain })
    this.#tell()
  }

  /** Takes away what was read and can't be tried again. */
  forgetRead(): void {
    for (const failure of this.#failures) if (!failure.tryAgain) this.#failures.delete(failure)
    this.#tell()
  }

  async #send(upload: Upload, place: Place): Promise<void> {
    const { file } = upload
    const { layer, objectId } = place
    upload.place = place
    this.#uploads.add(upload)
    this.#tell()
    const form = new FormData()
    form.append('attachment', file)
    try {
      const { attachmentId: id } = await layer.addAttachment(objectId, form)
      const url = attachmentAddress(layer, objectId, id)
      // Services keep names without blanks.
      const name = file.name.replaceAll(' ', '_')
      const info = { id, name, url, objectId, contentType: file.type, size: file.size }
      this.emit('sent', { place, info, file })
    } catch (error) {
      const text = substitute({ name: file.name }, texts.NLS_notSent)
      if ((error as { code?: unknown }).code === 400) this.fail(text, { message: texts.NLS_fileNotSupported })
      else this.fail(text, error, () => void this.#send(upload, place))
    }
    this.#uploads.delete(upload)
    this.#tell()
  }

  #tell(): void {
    this.attached('progress').replaceChildren(...[...this.#uploads].map((upload) => this.#uploadRow(upload)))
    this.attached('error').replaceChildren(...[...this.#failures].map((failure) => this.#failureRow(failure)))
  }

  #uploadRow(upload: Upload): HTMLElement {
    const { file, place } = upload
    const row = make('div', 'upload')
    const text = substitute({ name: file.name }, place ? texts.NLS_sending : texts.NLS_waiting)
    row.append(preview(file), make('span', 'name', { textContent: text }))
    if (place) row.append(make('progress', '', { ariaLabel: text }))
    else row.append(this.#button(texts.NLS_dismiss, () => this.#uploads.delete(upload)))
    return row
  }

  #failureRow(failure: Failure): HTMLElement {
    const { text, tryAgain } = failure
    const row = make('div', 'failure')
    const end = (act?: () => void) => () => {
      this.#failures.delete(failure)
      act?.()
    }
    row.append(make('span', '', { textContent: text }))
    if (tryAgain) row.append(this.#button(texts.NLS_tryAgain, end(tryAgain)))
    row.append(this.#button(texts.NLS_dismiss, end()))
    return row
  }

  #button(textContent: string, act: () => void): HTMLElement {
    const button = make('button', '', { type: 'button', textContent })
    button.addEventListener('click', () => {
      act()
      this.#tell()
    })
    return button
  }
}
