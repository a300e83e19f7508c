import '../../css/AttachmentEditor.css'
import Control from 'toolkit/Control'
import type Graphic from '../../graphic'
import { substitute } from '../../lang'
import FeatureLayer from '../../layers/FeatureLayer'
import type { AttachmentInfo } from '../../layers/features/attachments'
import jsapi from '../../nls/jsapi'
import type KeptFile from '../../unsaved/KeptFile'
import attachmentEntry from './attachments/attachmentEntry'
import Transfers from './attachments/Transfers'
import Upload, { isSamePlace, news, type Place } from './attachments/Upload'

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

/** The files of one feature, with what its layer lets the user do with them. */
export default class AttachmentEditor extends Control {
  #list = this.attached('_attachmentList')
  #form = this.attached('_uploadForm')
  #field = this.attached<HTMLInputElement>('_uploadField')
  #transfers = this.own(new Transfers()).placeAt(this.#list, 'after')
  #feature: Graphic | null = null
  #place: Place | undefined
  #canDelete = false

  constructor(_options: object = {}, node?: HTMLElement | string | null) {
    super({ template, texts }, node)
    this.listen(this.#field, 'change', () => this.#choose())
    this.listen(this.#field, 'focus', () => this.#transfers.forgetRead())
    this.own(
      news.on('sent', ({ place, info, file }) => {
        if (!isSamePlace(place, this.#place)) return
        // The list that is on its way may be older.
        if (this.#list.ariaBusy) this.#read(place)
        else this.#showEntries([...this.#entries, this.#entryOf(info, file)])
      }),
    )
    // A pressed button that is gone leaves the keyboard nowhere.
    this.listen(this.domNode, 'click', ({ detail }) => {
      if (!detail && document.activeElement === document.body) this.#field.focus()
    })
    this.#showEntries([])
  }

  /** A feature that isn't stored yet comes with the layer that it is meant for. */
  showAttachments(feature?: Graphic | null, featureLayer?: FeatureLayer | null): void {
    this.#feature = feature ?? null
    this.#place = undefined
    this.#field.value = ''
    this.stopLoading(this.#list)
    this.#showEntries([])
    this.#showParts(true)
    const layer = feature?.getLayer() ?? featureLayer
    this.#transfers.show(feature)
    if (!feature || !layer) return
    const objectId = layer instanceof FeatureLayer ? feature.attributes[layer.objectIdField] : null
    if (!(layer instanceof FeatureLayer) || objectId == null) {
      this.#showParts(!!featureLayer?.isEditable())
      return
    }
    const mode = modeOf(layer.getEditCapabilities(), layer.getEditCapabilities({ feature }).canUpdate)
    this.#canDelete = mode === 'full'
    this.#form.hidden = mode === 'read'
    this.#place = { layer, objectId: Number(objectId) }
    this.#transfers.show(feature, this.#place)
    this.#read(this.#place)
  }

  /** Sends what was chosen for a feature before it was stored. */
  _chainAttachment(objectId: number, layer: FeatureLayer): void {
    const place = { layer, objectId }
    for (const file of this.takeFiles()) new Upload(file, place)
    this.#transfers.show(null, place)
  }

  /** What was chosen for a feature that isn't stored yet; who takes it has to send it. */
  takeFiles(): KeptFile[] {
    return this.#transfers.takeWaiting()
  }

  /** The same, which stays here. */
  get files(): KeptFile[] {
    return this.#transfers.waiting
  }

  #read({ layer, objectId }: Place): void {
    void this.load(
      () => layer.queryAttachmentInfos(objectId),
      (infos) => this.#showEntries(infos.map((info) => this.#entryOf(info))),
      this.#list,
    )
  }

  #choose(): void {
    const file = this.#field.files?.[0]
    // The same file can be chosen again.
    this.#field.value = ''
    if (file && this.#feature) this.#transfers.add(file, this.#feature)
  }

  #showParts(areShown: boolean): void {
    for (const part of this.domNode.children) (part as HTMLElement).hidden = !areShown
  }

  get #entries(): Element[] {
    return [...this.#list.children]
  }

  #showEntries(entries: Element[]): void {
    this.#list.role = entries.length ? 'list' : null
    this.#list.replaceChildren(...(entries.length ? entries : [texts.NLS_none]))
  }

  #entryOf(info: AttachmentInfo, file?: File): HTMLElement {
    const place = this.#place!
    const entry = attachmentEntry(info, this.#canDelete ? () => this.#delete(place, info, entry) : null, file)
    return entry
  }

  async #delete(place: Place, info: AttachmentInfo, entry: HTMLElement): Promise<void> {
    entry.inert = true
    try {
      const [result] = await place.layer.deleteAttachments(place.objectId, [info.id])
      // What somebody else has deleted is gone as well.
      if (!result?.success && (await isThere(place, info))) throw result?.error ?? {}
      if (entry.isConnected) this.#showEntries(this.#entries.filter((one) => one !== entry))
    } catch (error) {
      entry.inert = false
      const text = substitute(info, texts.NLS_notDeleted)
      this.#transfers.fail(text, error, () => void this.#delete(place, info, entry))
    }
  }
}

async function isThere({ layer, objectId }: Place, { id }: AttachmentInfo): Promise<boolean> {
  return (await layer.queryAttachmentInfos(objectId)).some((info) => info.id === id)
}

/** Who may only add can't delete either; who may not change this feature only reads. */
function modeOf(
  { canCreate, canUpdate }: { canCreate: boolean; canUpdate: boolean },
  canUpdateFeature: boolean,
): 'read' | 'add' | 'full' {
  if (canUpdate) return canUpdateFeature ? 'full' : 'read'
  return canCreate ? 'add' : 'read'
}
