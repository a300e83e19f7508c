import DataFile from 'corvane/tasks/DataFile'
import URLInput from 'kesto/controls/URLInput'
import type { EditorArguments } from '../BaseEditor'
import UploadEditor from './UploadEditor'

/** Edits a parameter that is a file of any type. */
export default class DataFileEditor extends UploadEditor {
  override editorName = 'DataFileEditor'
  protected urlBox = this.own(new URLInput({ rest: false, label: this.label })).placeAt(this.urlNode)

  constructor(args: EditorArguments) {
    super(args, 'kesto-gp-editor-datafile')
    this.showDefaultValue(this.parseDefaultValue())
  }

  protected parseStoredUrl(text: string) {
    return text.startsWith('url:') ? { url: text.slice(4) } : {}
  }

  override getValue(): string {
    return this.mode === 'item' ? 'itemID:' : `url:${this.url}`
  }

  override async getGPValue(): Promise<DataFile | null> {
    const file = this.mode === 'item' ? { itemID: await this.itemID() } : { url: this.url }
    return file.itemID || file.url ? new DataFile(file) : null
  }
}
