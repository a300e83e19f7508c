import addToken from '../../io/addToken'
import createIdempotencyKey from '../../io/createIdempotencyKey'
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
const uploadTimeout = 600_000

export function readAttachments(layer: FeatureLayer, objectId: number): CancellablePromise<AttachmentInfo[]> {
  const response = request<{ attachmentInfos?: Omit<AttachmentInfo, 'url' | 'objectId'>[] }>(
    getRequestOptions(layer, `${objectId}/attachments`),
  )
  const infos = response.then(({ attachmentInfos = [] }) =>
    attachmentInfos.map((info) => ({
      ...info,
      objectId,
      url: getAttachmentUrl(layer, objectId, info.id),
    })),
  )
  return Object.assign(infos, { cancel: response.cancel })
}

export async function addAttachment(
  layer: FeatureLayer,
  objectId: number,
  form: HTMLFormElement | FormData,
): Promise<AttachmentResult> {
  const { url, content } = getRequestOptions(layer, `${objectId}/addAttachment`)
  const { addAttachmentResult } = await request<{ addAttachmentResult?: ResultJSON }>({
    url,
    content: { ...content, idempotencyKey: createIdempotencyKey() },
    form,
    requiresSameUser: true,
    timeout: uploadTimeout,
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
  const { url, content } = getRequestOptions(layer, `${objectId}/deleteAttachments`)
  const { deleteAttachmentResults: results = [] } = await request<{ deleteAttachmentResults?: ResultJSON[] }>(
    {
      url,
      content: { ...content, attachmentIds: ids.join() },
      method: 'POST',
      requiresSameUser: true,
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

function getRequestOptions({ url, gdbVersion }: FeatureLayer, resource: string) {
  return { url: appendPath(url!, resource), content: { f: 'json', gdbVersion } }
}

/** The URL for a link to the file, including the token. */
export function getAttachmentUrl(
  { url, gdbVersion }: FeatureLayer,
  objectId: number,
  attachmentId: number,
): string {
  const fileUrl = appendPath(url!, `${objectId}/attachments/${attachmentId}`)
  return addToken(withParameters(fileUrl, { gdbVersion }))
}
