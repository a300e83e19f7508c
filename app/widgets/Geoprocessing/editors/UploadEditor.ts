import request from 'corvane/request'
import { appendPath } from 'corvane/urlUtils'
import Message from 'kesto/controls/Message'
import { getRandomString } from 'kesto/utils/texts'
import type ValidationTextBox from 'toolkit/ValidationTextBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import { followRedirect } from '../utils'
import FileUpload, { createForm, uploadTimeout } from './FileUpload'

interface UploadResponse {
  success?: boolean
  item?: { itemID?: string }
}

export interface RemoteFile {
  url: string
  format: string
}

const template = `
<div>
  <div class="modes" role="radiogroup" aria-label="\${label}" hidden data-attach-point="modesNode">
    <label><input type="radio" name="\${group}" data-attach-point="urlRadio"> \${nls.useUrlForGPInput}</label>
    <label><input type="radio" name="\${group}" data-attach-point="itemRadio"> \${nls.useUploadForGPInput}</label>
  </div>
  <div class="address" data-attach-point="urlNode"></div>
  <div hidden data-attach-point="fileNode"></div>
</div>`

/** Edits a parameter that is a file: either the URL where the service can read it, or an upload. */
export default abstract class UploadEditor extends BaseEditor {
  mode: 'url' | 'item' = 'url'
  /** The service's ID for the last uploaded file. */
  itemIDInput?: string
  protected urlNode = this.attached('urlNode')
  #upload: FileUpload<string>

  constructor(args: EditorArguments, baseClass: string) {
    const label = args.param.label || args.param.name
    super(args, { template, baseClass, texts: { label, group: getRandomString() } })
    const { nls } = this
    this.#upload = this.own(
      new FileUpload({
        text: nls.selectFileToUpload,
        id: `${getRandomString()}_file`,
        emptyMessage: nls.noFileSelected,
        send: (file, signal) => this.#send(file, signal),
        onUploaded: (itemID) => {
          this.itemIDInput = itemID
          new Message({ text: nls.uploadSuccess })
        },
      }),
    ).placeAt(this.attached('fileNode'))
    this.listen(this.attached('urlRadio'), 'change', () => this.setMode('url'))
    this.listen(this.attached('itemRadio'), 'change', () => this.setMode('item'))
  }

  protected abstract urlBox: ValidationTextBox

  /** Parses a stored value that isn't an upload. */
  protected abstract parseStoredUrl(text: string): Partial<RemoteFile>

  /** The default value is a record if it comes from the service, and text if it was configured. */
  parseDefaultValue(): Partial<RemoteFile> & { isUpload?: boolean } {
    const { defaultValue } = this.param
    if (typeof defaultValue !== 'string') return (defaultValue as RemoteFile | null | undefined) ?? {}
    return defaultValue.startsWith('itemID:') ? { isUpload: true } : this.parseStoredUrl(defaultValue)
  }

  /** Shows the default value. Uploads are only offered if the service supports them. */
  protected showDefaultValue({ url = '', isUpload }: ReturnType<UploadEditor['parseDefaultValue']>): void {
    this.urlBox.inputNode.title = this.param.tooltip ?? ''
    this.urlBox.inputNode.value = url
    const canUpload = this.config?.serverInfo?.supportsUpload === true
    this.attached('modesNode').hidden = !canUpload
    const mode = canUpload && isUpload ? 'item' : 'url'
    this.attached<HTMLInputElement>(`${mode}Radio`).checked = true
    this.setMode(mode)
  }

  /** Users select files when they run the task, not on the settings page. */
  protected setMode(mode: 'url' | 'item'): void {
    this.mode = mode
    this.urlNode.hidden = mode !== 'url'
    this.attached('fileNode').hidden = mode !== 'item' || this.context === 'setting'
  }

  hasValidValue(): boolean {
    return this.mode === 'item' || this.urlBox.isValid()
  }

  /** Empty if the URL is invalid. */
  protected get url(): string {
    return this.urlBox.isValid() ? this.urlBox.value : ''
  }

  /** Returns the file's ID, once it has been uploaded. */
  protected async itemID(): Promise<string | null> {
    // The user has already been notified.
    if (!(await this.#upload.completion)) throw new DOMException(this.nls.noFileSelected, 'AbortError')
    return this.itemIDInput ?? null
  }

  async #send(file: File, signal: AbortSignal): Promise<string> {
    const serviceUrl = this.config!.serverInfo!.url
    await followRedirect(serviceUrl, signal)
    const url = appendPath(serviceUrl, 'uploads/upload')
    const response = await request<UploadResponse>({
      url,
      form: createForm(file),
      timeout: uploadTimeout,
      signal,
    })
    const { itemID } = response.item ?? {}
    if (!response.success || !itemID) throw new Error(this.nls.uploadFailed)
    return itemID
  }
}
