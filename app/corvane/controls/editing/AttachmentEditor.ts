import '../../css/AttachmentEditor.css'
import Control from 'toolkit/Control'
import type Graphic from '../../graphic'
import { substitute } from '../../lang'
import FeatureLayer from '../../layers/FeatureLayer'
import type { AttachmentInfo } from '../../layers/features/attachments'
import jsapi from '../../nls/jsapi'
import type StoredFile from '../../unsaved/StoredFile'
import createAttachmentEntry from './attachments/createAttachmentEntry'
import Transfers from './attachments/Transfers'
import Upload, { isSameTarget, type UploadTarget, uploadEvents } from './attachments/Upload'

const texts = jsapi.widgets.attachmentEditor

const template = `
<div class="corvaneAttachmentEditor" role="group" aria-label="\${NLS_attachments}">
  <div class="title">\${NLS_attachments}</div>
  <div class="files" data-attach-point="_attachmentList"></div>
  <form data-attach-point="_uploadForm">
    <label>
      <input type="file" name="attachment" data-attach-point="_uploadField">
      <span>\${NLS_add}</span>
    </label>
  </form>
</div>`

/** Lists the attachments of one feature, and lets users add and delete files if the layer allows it. */
export default class AttachmentEditor extends Control {
  #list = this.attached('_attachmentList')
  #form = this.attached('_uploadForm')
  #field = this.attached<HTMLInputElement>('_uploadField')
  #transfers = this.own(new Transfers()).placeAt(this.#list, 'after')
  #feature: Graphic | null = null
  #target: UploadTarget | undefined
  #canDelete = false

  constructor(_options: object = {}, node?: HTMLElement | string | null) {
    super({ template, texts }, node)
    this.listen(this.#field, 'change', () => this.#addSelectedFile())
    this.listen(this.#field, 'focus', () => this.#transfers.clearSeenErrors())
    this.own(
      uploadEvents.on('sent', ({ target, info, file }) => {
        if (!isSameTarget(target, this.#target)) return
        // A list that is still loading may not include the new file.
        if (this.#list.ariaBusy) this.#loadAttachments(target)
        else this.#showEntries([...this.#entries, this.#createEntry(info, file)])
      }),
    )
    // Without this, the focus gets lost when a button that was pressed from the keyboard disappears.
    this.listen(this.domNode, 'click', ({ detail }) => {
      if (!detail && document.activeElement === document.body) this.#field.focus()
    })
    this.#showEntries([])
  }

  /** For a feature that isn't saved yet, pass the layer that it will be added to. */
  showAttachments(feature?: Graphic | null, featureLayer?: FeatureLayer | null): void {
    this.#feature = feature ?? null
    this.#target = undefined
    this.#field.value = ''
    this.stopLoading(this.#list)
    this.#showEntries([])
    this.#setContentVisible(true)
    const layer = feature?.getLayer() ?? featureLayer
    this.#transfers.show(feature)
    if (!feature || !layer) return
    const objectId = layer instanceof FeatureLayer ? feature.attributes[layer.objectIdField] : null
    if (!(layer instanceof FeatureLayer) || objectId == null) {
      this.#setContentVisible(!!featureLayer?.isEditable())
      return
    }
    const mode = getMode(layer.getEditCapabilities(), layer.getEditCapabilities({ feature }).canUpdate)
    this.#canDelete = mode === 'full'
    this.#form.hidden = mode === 'read'
    this.#target = { layer, objectId: Number(objectId) }
    this.#transfers.show(feature, this.#target)
    this.#loadAttachments(this.#target)
  }

  /** Uploads the files that were selected before the feature was saved. */
  _chainAttachment(objectId: number, layer: FeatureLayer): void {
    const target = { layer, objectId }
    for (const file of this.takeFiles()) new Upload(file, target)
    this.#transfers.show(null, target)
  }

  /** Returns the files for a feature that isn't saved yet, and forgets them: the caller has to upload them. */
  takeFiles(): StoredFile[] {
    return this.#transfers.takePendingFiles()
  }

  /** Like `takeFiles`, but keeps the files here. */
  get files(): StoredFile[] {
    return this.#transfers.pendingFiles
  }

  #loadAttachments({ layer, objectId }: UploadTarget): void {
    void this.load(
      () => layer.queryAttachmentInfos(objectId),
      (infos) => this.#showEntries(infos.map((info) => this.#createEntry(info))),
      this.#list,
    )
  }

  #addSelectedFile(): void {
    const file = this.#field.files?.[0]
    // Lets the user select the same file again.
    this.#field.value = ''
    if (file && this.#feature) this.#transfers.add(file, this.#feature)
  }

  #setContentVisible(isVisible: boolean): void {
    for (const child of this.domNode.children) (child as HTMLElement).hidden = !isVisible
  }

  get #entries(): Element[] {
    return [...this.#list.children]
  }

  #showEntries(entries: Element[]): void {
    this.#list.role = entries.length ? 'list' : null
    this.#list.replaceChildren(...(entries.length ? entries : [texts.NLS_none]))
  }

  #createEntry(info: AttachmentInfo, file?: File): HTMLElement {
    const target = this.#target!
    const entry = createAttachmentEntry(
      info,
      this.#canDelete ? () => this.#delete(target, info, entry) : null,
      file,
    )
    return entry
  }

  async #delete(target: UploadTarget, info: AttachmentInfo, entry: HTMLElement): Promise<void> {
    entry.inert = true
    try {
      const [result] = await target.layer.deleteAttachments(target.objectId, [info.id])
      // A file that someone else has already deleted isn't an error.
      if (!result?.success && (await attachmentExists(target, info))) throw result?.error ?? {}
      if (entry.isConnected) this.#showEntries(this.#entries.filter((other) => other !== entry))
    } catch (error) {
      entry.inert = false
      const text = substitute(info, texts.NLS_notDeleted)
      this.#transfers.addFailure(text, error, () => void this.#delete(target, info, entry))
    }
  }
}

async function attachmentExists({ layer, objectId }: UploadTarget, { id }: AttachmentInfo): Promise<boolean> {
  return (await layer.queryAttachmentInfos(objectId)).some((info) => info.id === id)
}

/** Users who may only add features can't delete files. Those who may not change this feature can only view them. */
function getMode(
  { canCreate, canUpdate }: { canCreate: boolean; canUpdate: boolean },
  canUpdateFeature: boolean,
): 'read' | 'add' | 'full' {
  if (canUpdate) return canUpdateFeature ? 'full' : 'read'
  return canCreate ? 'add' : 'read'
}
