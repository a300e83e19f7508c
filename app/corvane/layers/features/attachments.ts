import addressWithToken from '../../io/addressWithToken'
import { withParameters } from '../../io/parameters'
import request, { type CancellablePromise, ServiceError } from '../../request'
import { appendPath } from '../../urlUtils'
import type FeatureLayer from '../FeatureLayer'

export interface AttachmentInfo {
  id: number
  name: string
  url: string
  objectId: number
  contentType?: string
  size?: number
}

export interface AttachmentResult {
  objectId: number
  attachmentId: number
  success: boolean
  error: ServiceError | null
}

interface ResultJSON {
  objectId?: number
  success?: boolean
  error?: { code?: number; description?: string; message?: string }
}

/** In milliseconds. Uploading a photo over a mobile connection takes long. */
const patience = 600_000

export function readAttachments(layer: FeatureLayer, objectId: number): CancellablePromise<AttachmentInfo[]> {
  const asked = request<{ attachmentInfos?: Omit<AttachmentInfo, 'url' | 'objectId'>[] }>(
    ask(layer, `${objectId}/attachments`),
  )
  const infos = asked.then(({ attachmentInfos = [] }) =>
    attachmentInfos.map((info) => ({
      ...info,
      objectId,
      url: attachmentAddress(layer, objectId, info.id),
    })),
  )
  return Object.assign(infos, { cancel: asked.cancel })
}

export async function addAttachment(
  layer: FeatureLayer,
  objectId: number,
  form: HTMLFormElement | FormData,
): Promise<AttachmentResult> {
  const { addAttachmentResult } = await request<{ addAttachmentResult?: ResultJSON }>({
    ...ask(layer, `${objectId}/addAttachment`),
    form,
    isSigned: true,
    timeout: patience,
  })
  const result = resultOf(addAttachmentResult, objectId)
  if (result.error) throw result.error
  return result
}

export async function deleteAttachments(
  layer: FeatureLayer,
  objectId: number,
  ids: number[],
): Promise<AttachmentResult[]> {
  const { url, content } = ask(layer, `${objectId}/deleteAttachments`)
  const { deleteAttachmentResults: results = [] } = await request<{ deleteAttachmentResults?: ResultJSON[] }>(
    {
      url,
      content: { ...content, attachmentIds: ids.join() },
      method: 'POST',
      isSigned: true,
    },
  )
  return ids.map((id, index) => ({ ...resultOf(results[index], objectId), attachmentId: id }))
}

/** In responses about attachments, `objectId` is the ID of the attachment. */
function resultOf(json: ResultJSON | undefined, objectId: number): AttachmentResult {
  const { objectId: attachmentId = -1, success = false, error } = json ?? {}
  const message = error?.description || error?.message || 'The attachment could not be saved.'
  return { objectId, attachmentId, success, error: success ? null : new ServiceError(message, error?.code) }
}

function ask({ url, gdbVersion }: FeatureLayer, part: string) {
  return { url: appendPath(url!, part), content: { f: 'json', gdbVersion } }
}

/** The URL for a link to the file, including the token. */
export function attachmentAddress(
  { url, gdbVersion }: FeatureLayer,
  objectId: number,
  attachmentId: number,
): string {
  const address = appendPath(url!, `${objectId}/attachments/${attachmentId}`)
  return addressWithToken(withParameters(address, { gdbVersion }))
}
