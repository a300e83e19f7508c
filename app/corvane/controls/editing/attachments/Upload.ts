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

/** A stored feature, which files belong to. */
export interface Place {
  layer: FeatureLayer
  objectId: number
}

/** An upload that can go on from another page. */
export interface KeptUpload extends LayerWork {
  kind: 'file'
  objectId: number
  file: string
  /** The files that the feature had before this one was sent. */
  before?: number[]
}

/** What becomes of the files of this page, for the forms that show them. */
export const news = new Evented<{
  change: object
  sent: { place: Place; info: AttachmentInfo; file: File }
}>()

const all = new Set<Upload>()

/** A file on its way to its feature, whether or not a form shows it, until it is there or given up. */
export default class Upload {
  /** Why it isn't there; empty while it is on its way. */
  failure = ''
  /** No further try would help. */
  isRefused = false
  #work: Kept
  #before: number[] | undefined
  #notice: Handle | null = null

  constructor(
    readonly file: KeptFile,
    readonly place: Place,
    /** As an earlier page has left it. */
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

  /** `isAsked`: by the user, not by itself once the network is back. */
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
        // Some take files, and list none.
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

  /** Also when it has arrived. */
  giveUp(): void {
    this.#leave()
    // As long as there is a copy, there is something that knows of it.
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
    // 413 is said of a file that is too large.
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
  // Safari sends nothing of a file that comes from the browser's store, but all of one that is made of it.
  form.append('attachment', new File([file], file.name, file))
  const { attachmentId: id } = await layer.addAttachment(objectId, form)
  const url = attachmentAddress(layer, objectId, id)
  return { id, name: storedName(file.name), url, objectId, contentType: file.type, size: file.size }
}

function isOf({ name, size }: File, info: AttachmentInfo): boolean {
  return info.size === size && storedName(info.name) === storedName(name)
}

/** Services keep names without blanks. */
function storedName(name: string): string {
  return name.replaceAll(' ', '_')
}
