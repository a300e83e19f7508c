import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'

interface FileUploadOptions<Answer> {
  /** The button's text. */
  text: string
  /** The ID of the file input, for its label. */
  id: string
  accept?: string
  /** The message if the user selects no file. */
  nothing: string
  send(file: File, signal: AbortSignal): Promise<Answer>
  take(answer: Answer): void
}

/** Milliseconds. Uploading a large file over a slow connection takes longer than any other request. */
export const uploadTime = 600_000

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
export default class FileUpload<Answer = unknown> extends Control {
  #input = this.attached<HTMLInputElement>('fileInput')
  #busy = this.attached('uploadStatus')
  #name = this.attached('fileInfo')
  #accepted = ''
  #sending: AbortController | null = null
  /**
   * Resolves to false if the current upload fails or is replaced. After a failure, later callers get true, because the
   * previous file still counts.
   */
  arrival: Promise<boolean> = Promise.resolve(true)

  constructor(private options: FileUploadOptions<Answer>) {
    super({ template, texts: { accept: '', ...options } })
    this.listen(this.#input, 'change', () => this.#pick())
    this.own({ remove: () => this.#sending?.abort() })
  }

  /** Discards the file. */
  clear(): void {
    this.#sending?.abort()
    this.arrival = Promise.resolve(true)
    this.#accepted = ''
    this.#tell('')
  }

  #pick(): void {
    const [file] = this.#input.files ?? []
    if (!file) {
      new Message({ text: this.options.nothing })
      return
    }
    this.arrival = this.#send(file)
    // Without this, selecting the same file again wouldn't fire "change".
    this.#input.value = ''
  }

  async #send(file: File): Promise<boolean> {
    this.#sending?.abort()
    const { signal } = (this.#sending = new AbortController())
    this.#tell(file.name, { isBusy: true })
    try {
      const answer = await this.options.send(file, signal)
      signal.throwIfAborted()
      this.#accepted = file.name
      this.#tell(file.name)
      this.options.take(answer)
      return true
    } catch (error) {
      if (signal.aborted) return false
      this.arrival = Promise.resolve(true)
      console.error(error)
      this.#tell(this.#accepted || file.name, { isFailure: !this.#accepted })
      new Message({ text: (error as Error).message })
      return false
    }
  }

  #tell(name: string, { isBusy = false, isFailure = false } = {}): void {
    this.#busy.hidden = !isBusy
    this.#name.textContent = name
    this.#name.classList.toggle('kesto-state-error-text', isFailure)
  }
}

/** Creates the form with which services receive a file and its parameters. */
export function formOf(file: File, fields: Record<string, string> = {}): FormData {
  const form = new FormData()
  form.set('file', file)
  for (const [name, value] of Object.entries({ f: 'json', ...fields })) form.set(name, value)
  return form
}
