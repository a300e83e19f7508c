import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'

interface FileUploadOptions<Result> {
  /** The button's text. */
  text: string
  /** The ID of the file input, for its label. */
  id: string
  accept?: string
  /** The message if the user selects no file. */
  emptyMessage: string
  send(file: File, signal: AbortSignal): Promise<Result>
  onUploaded(result: Result): void
}

/** Milliseconds. Uploading a large file over a slow connection takes longer than any other request. */
export const uploadTimeout = 600_000

const template = `
<div class="kesto-gp-upload">
  <label class="kesto-btn kesto-btn-vacation">
    <span>\${text}</span>
    <input type="file" name="file" id="\${id}" accept="\${accept}" data-attach-point="fileInput">
  </label>
  <span class="status" role="status">
    <span class="kesto-loading" hidden data-attach-point="uploadStatus"></span>
    <bdi data-attach-point="fileInfo"></bdi>
  </span>
</div>`

/**
 * A button that uploads a file as soon as the user selects it. If the user selects another one, only that one counts.
 */
export default class FileUpload<Result = unknown> extends Control {
  #input = this.attached<HTMLInputElement>('fileInput')
  #spinner = this.attached('uploadStatus')
  #nameNode = this.attached('fileInfo')
  #uploadedName = ''
  #controller: AbortController | null = null
  /**
   * Resolves to false if the current upload fails or is replaced. After a failure, later callers get true, because the
   * previous file still counts.
   */
  completion: Promise<boolean> = Promise.resolve(true)

  constructor(private options: FileUploadOptions<Result>) {
    super({ template, texts: { accept: '', ...options } })
    this.listen(this.#input, 'change', () => this.#uploadSelected())
    this.own({ remove: () => this.#controller?.abort() })
  }

  /** Discards the file. */
  clear(): void {
    this.#controller?.abort()
    this.completion = Promise.resolve(true)
    this.#uploadedName = ''
    this.#showStatus('')
  }

  #uploadSelected(): void {
    const [file] = this.#input.files ?? []
    if (!file) {
      new Message({ text: this.options.emptyMessage })
      return
    }
    this.completion = this.#send(file)
    // Without this, selecting the same file again wouldn't fire "change".
    this.#input.value = ''
  }

  async #send(file: File): Promise<boolean> {
    this.#controller?.abort()
    const { signal } = (this.#controller = new AbortController())
    this.#showStatus(file.name, { isBusy: true })
    try {
      const result = await this.options.send(file, signal)
      signal.throwIfAborted()
      this.#uploadedName = file.name
      this.#showStatus(file.name)
      this.options.onUploaded(result)
      return true
    } catch (error) {
      if (signal.aborted) return false
      this.completion = Promise.resolve(true)
      console.error(error)
      this.#showStatus(this.#uploadedName || file.name, { isFailure: !this.#uploadedName })
      new Message({ text: (error as Error).message })
      return false
    }
  }

  #showStatus(name: string, { isBusy = false, isFailure = false } = {}): void {
    this.#spinner.hidden = !isBusy
    this.#nameNode.textContent = name
    this.#nameNode.classList.toggle('kesto-state-error-text', isFailure)
  }
}

/** Creates the form with which services receive a file and its parameters. */
export function createForm(file: File, fields: Record<string, string> = {}): FormData {
  const form = new FormData()
  form.set('file', file)
  for (const [name, value] of Object.entries({ f: 'json', ...fields })) form.set(name, value)
  return form
}
