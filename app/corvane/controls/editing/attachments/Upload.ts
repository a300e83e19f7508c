import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { type AttachmentInfo, attachmentAddress } from '../../../layers/features/attachments'
import { isUnanswered } from '../../../layers/features/deliver'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import beforeSignOut from '../../../unsaved/beforeSignOut'
import type KeptFile from '../../../unsaved/KeptFile'
import keepWork, { type Kept, write } from '../../../unsaved/keepWork'
import { addressOf, type LayerWork } from '../../../unsaved/keptLayer'
import offerRetry from '../../../unsaved/offerRetry'

const texts = jsapi.widgets.attachmentEditor

/** A saved feature that files can be attached to. */
export interface Place {
  layer: FeatureLayer
  objectId: number
}

/** An upload in the browser's storage, which another page can continue. */
export interface KeptUpload extends LayerWork {
  kind: 'file'
  objectId: number
  file: string
  /** The IDs of the feature's attachments before this file was sent. */
  before?: number[]
}

/** Reports the progress of all uploads on this page to the forms that show them. */
export const news = new Evented<{
  change: object
  sent: { place: Place; info: AttachmentInfo; file: File }
}>()

const all = new Set<Upload>()

/** Uploads a file to its feature, even if no form shows that, until it succeeds or the user gives up. */
export default class Upload {
  /** Why the upload failed. Empty while it is running. */
  failure = ''
  /** Whether the service has rejected the file, so that a retry is pointless. */
  isRefused = false
  #work: Kept
  #before: number[] | undefined
  #notice: Handle | null = null

  constructor(
    readonly file: KeptFile,
    readonly place: Place,
    /** What an earlier page has stored of this upload. */
    { user, before }: Partial<KeptUpload> = {},
  ) {
    const { layer, objectId } = place
    this.#before = before
    this.#work = keepWork<KeptUpload>({
      address: addressOf(layer),
      user,
      read: () =>
        this.isRefused || !layer.isServed
          ? null
          : { kind: 'file', layer: { id: layer.id }, objectId, file: file.key, before: this.#before },
      letGo: () => this.#leave(),
    })
    all.add(this)
    void this.send(user === undefined)
  }

  static of(place?: Place): Upload[] {
    return [...all].filter((upload) => place && isSamePlace(upload.place, place))
  }

  /** `isAsked` is true if the user requested this, and false for an automatic retry when the network is back. */
  async send(isAsked = true): Promise<void> {
    const { place } = this
    const { file } = this.file
    this.#notice?.remove()
    this.#notice = null
    this.failure = ''
    news.emit('change', {})
    try {
      await place.layer._introduceUser()
      const infos = await place.layer.queryAttachmentInfos(place.objectId).catch((error) => {
        // Some services accept attachments, but can't list them.
        if (isUnanswered(error)) throw error
        return []
      })
      const before = (this.#before ??= infos.map(({ id }) => id))
      const arrived = infos.find((info) => !before.includes(info.id) && isOf(file, info))
      write()
      if (!this.#work.maySend(isAsked)) throw new Error(texts.NLS_error)
      const info = arrived ?? (await beforeSignOut(send(file, place)))
      this.giveUp()
      news.emit('sent', { place, info, file })
    } catch (error) {
      this.#fail(error as Error & { code?: unknown; details?: string[] })
    }
  }

  /** Also called after the upload has succeeded. */
  giveUp(): void {
    this.#leave()
    // Delete the stored copy first: as long as it exists, there has to be a record of it.
    void this.file.forget().then(() => this.#work.remove())
  }

  #leave(): void {
    all.delete(this)
    this.#notice?.remove()
    news.emit('change', {})
  }

  #fail({ code, message, details }: { code?: unknown; message?: string; details?: string[] }): void {
    if (!all.has(this)) return
    const text = substitute({ name: this.file.file.name }, texts.NLS_notSent)
    const isOfWrongKind = code === 400
    // Status 413 means that the file is too large.
    this.isRefused = isOfWrongKind || code === 413
    const reason = isOfWrongKind ? texts.NLS_fileNotSupported : message || details?.[0] || texts.NLS_error
    this.failure = `${text} ${reason}`
    const map = this.place.layer.getMap()
    if (this.isRefused) void this.file.forget()
    if (map && this.isRefused) this.#notice = showMapNotice(map, this.failure)
    else if (map) {
      const [tryAgain, giveUp] = [(asked: boolean) => void this.send(asked), () => this.giveUp()]
      this.#notice = offerRetry(map, this.failure, [], tryAgain, giveUp)
    }
    news.emit('change', {})
  }
}

export function isSamePlace(one: Place, other?: Place): boolean {
  return one.layer === other?.layer && one.objectId === other.objectId
}

async function send(file: File, { layer, objectId }: Place): Promise<AttachmentInfo> {
  const form = new FormData()
  // Safari sends files from the browser's storage as empty ones, so create a new file from the stored one.
  form.append('attachment', new File([file], file.name, file))
  const { attachmentId: id } = await layer.addAttachment(objectId, form)
  const url = attachmentAddress(layer, objectId, id)
  return { id, name: storedName(file.name), url, objectId, contentType: file.type, size: file.size }
}

function isOf({ name, size }: File, info: AttachmentInfo): boolean {
  return info.size === size && storedName(info.name) === storedName(name)
}

/** Services replace the spaces in file names. */
function storedName(name: string): string {
  return name.replaceAll(' ', '_')
}
