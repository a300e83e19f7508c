import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { type AttachmentInfo, getAttachmentUrl } from '../../../layers/features/attachments'
import { isOutcomeUnknown } from '../../../layers/features/deliverEdits'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import delaySignOut from '../../../unsaved/delaySignOut'
import { type LayerWork, serviceUrlOf } from '../../../unsaved/layerWork'
import offerRetry from '../../../unsaved/offerRetry'
import type StoredFile from '../../../unsaved/StoredFile'
import trackWork, { saveAll, type TrackedWork } from '../../../unsaved/trackWork'

const texts = jsapi.widgets.attachmentEditor

/** A saved feature that files can be attached to. */
export interface UploadTarget {
  layer: FeatureLayer
  objectId: number
}

/** An upload in the browser's storage, which another page can continue. */
export interface UnsavedUpload extends LayerWork {
  kind: 'file'
  objectId: number
  file: string
  /** The IDs of the feature's attachments before this file was sent. */
  before?: number[]
}

/** Reports the progress of all uploads on this page to the forms that show them. */
export const uploadEvents = new Evented<{
  change: object
  sent: { target: UploadTarget; info: AttachmentInfo; file: File }
}>()

const uploads = new Set<Upload>()

/** Uploads a file to its feature, even if no form shows that, until it succeeds or the user gives up. */
export default class Upload {
  /** Why the upload failed. Empty while it is running. */
  failure = ''
  /** Whether the service has rejected the file, so that a retry is pointless. */
  isRejected = false
  #trackedWork: TrackedWork
  #previousIds: number[] | undefined
  #notice: Handle | null = null

  constructor(
    readonly file: StoredFile,
    readonly target: UploadTarget,
    /** What an earlier page has stored about this upload. */
    { user, before }: Partial<UnsavedUpload> = {},
  ) {
    const { layer, objectId } = target
    this.#previousIds = before
    this.#trackedWork = trackWork<UnsavedUpload>({
      address: serviceUrlOf(layer),
      user,
      read: () =>
        this.isRejected || !layer.hasService
          ? null
          : { kind: 'file', layer: { id: layer.id }, objectId, file: file.key, before: this.#previousIds },
      release: () => this.#unregister(),
    })
    uploads.add(this)
    void this.send(user === undefined)
  }

  static findFor(target?: UploadTarget): Upload[] {
    return [...uploads].filter((upload) => target && isSameTarget(upload.target, target))
  }

  /** `isManual` is true if the user requested this, and false for an automatic retry when the network is back. */
  async send(isManual = true): Promise<void> {
    const { target } = this
    const { file } = this.file
    this.#notice?.remove()
    this.#notice = null
    this.failure = ''
    uploadEvents.emit('change', {})
    try {
      await target.layer._identifyUser()
      const infos = await target.layer.queryAttachmentInfos(target.objectId).catch((error) => {
        // Some services accept attachments, but can't list them.
        if (isOutcomeUnknown(error)) throw error
        return []
      })
      const previousIds = (this.#previousIds ??= infos.map(({ id }) => id))
      const existing = infos.find((info) => !previousIds.includes(info.id) && isSameFile(file, info))
      saveAll()
      if (!this.#trackedWork.canSend(isManual)) throw new Error(texts.NLS_error)
      const info = existing ?? (await delaySignOut(sendFile(file, target)))
      this.dispose()
      uploadEvents.emit('sent', { target, info, file })
    } catch (error) {
      this.#handleError(error as Error & { code?: unknown; details?: string[] })
    }
  }

  /** Also called after the upload has succeeded. */
  dispose(): void {
    this.#unregister()
    // Delete the stored copy first: as long as it exists, there has to be a record of it.
    void this.file.delete().then(() => this.#trackedWork.remove())
  }

  #unregister(): void {
    uploads.delete(this)
    this.#notice?.remove()
    uploadEvents.emit('change', {})
  }

  #handleError({ code, message, details }: { code?: unknown; message?: string; details?: string[] }): void {
    if (!uploads.has(this)) return
    const text = substitute({ name: this.file.file.name }, texts.NLS_notSent)
    const isUnsupported = code === 400
    // Status 413 means that the file is too large.
    this.isRejected = isUnsupported || code === 413
    const reason = isUnsupported ? texts.NLS_fileNotSupported : message || details?.[0] || texts.NLS_error
    this.failure = `${text} ${reason}`
    const map = this.target.layer.getMap()
    if (this.isRejected) void this.file.delete()
    if (map && this.isRejected) this.#notice = showMapNotice(map, this.failure)
    else if (map) {
      const [tryAgain, giveUp] = [(isManual: boolean) => void this.send(isManual), () => this.dispose()]
      this.#notice = offerRetry(map, this.failure, [], tryAgain, giveUp)
    }
    uploadEvents.emit('change', {})
  }
}

export function isSameTarget(a: UploadTarget, b?: UploadTarget): boolean {
  return a.layer === b?.layer && a.objectId === b.objectId
}

async function sendFile(file: File, { layer, objectId }: UploadTarget): Promise<AttachmentInfo> {
  const form = new FormData()
  // Safari sends files from the browser's storage as empty ones, so create a new file from the stored one.
  form.append('attachment', new File([file], file.name, file))
  const { attachmentId: id } = await layer.addAttachment(objectId, form)
  const url = getAttachmentUrl(layer, objectId, id)
  return { id, name: toStoredName(file.name), url, objectId, contentType: file.type, size: file.size }
}

function isSameFile({ name, size }: File, info: AttachmentInfo): boolean {
  return info.size === size && toStoredName(info.name) === toStoredName(name)
}

/** Services replace the spaces in file names. */
function toStoredName(name: string): string {
  return name.replaceAll(' ', '_')
}
