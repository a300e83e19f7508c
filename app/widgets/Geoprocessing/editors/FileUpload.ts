import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'

interface FileUploadOptions<Answer> {
  /** What stands on the button. */
  text: string
  /** Of the input, which the button is the label of. */
  id: string
  accept?: string
  /** What is said when no file was picked after all. */
  nothing: string
  send(file: File, signal: AbortSignal): Promise<Answer>
  take(answer: Answer): void
}

/** Milliseconds; large files on slow lines take longer than any question. */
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

/** A button that sends a file as soon as it is picked. Of two files the later counts. */
export default class FileUpload<Answer = unknown> extends Control {
  #input = this.attached<HTMLInputElement>('fileInput')
  #busy = this.attached('uploadStatus')
  #name = this.attached('fileInfo')
  #accepted = ''
  #sending: AbortController | null = null
  /** False for those who wait for a file that doesn't arrive; who asks later gets what was there before. */
  arrival: Promise<boolean> = Promise.resolve(true)

  constructor(private options: FileUploadOptions<Answer>) {
    super({ template, texts: { accept: '', ...options } })
    this.listen(this.#input, 'change', () => this.#pick())
    this.own({ remove: () => this.#sending?.abort() })
  }

  /** Forgets the file. */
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
    // The same one can be picked again, whatever comes of it.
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

/** A file and the fields that go with it, as services take them. */
export function formOf(file: File, fields: Record<string, string> = {}): FormData {
  const form = new FormData()
  form.set('file', file)
  for (const [name, value] of Object.entries({ f: 'json', ...fields })) form.set(name, value)
  return form
}
