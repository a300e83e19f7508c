import kernel from '../../kernel'
import request, { type CancellablePromise, ServiceError } from '../../request'
import type FeatureLayer from '../FeatureLayer'
import { splitAddress } from '../mapService'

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

export function readAttachments(layer: FeatureLayer, objectId: number): CancellablePromise<AttachmentInfo[]> {
  const address = addressOf(layer, objectId)
  const asked = request<{ attachmentInfos?: Omit<AttachmentInfo, 'url' | 'objectId'>[] }>(
    ask(layer, `${address}/attachments`),
  )
  const infos = asked.then(({ attachmentInfos = [] }) =>
    attachmentInfos.map((info) => ({
      ...info,
      objectId,
      url: withRights(layer, `${address}/attachments/${info.id}`),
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
    ...ask(layer, `${addressOf(layer, objectId)}/addAttachment`),
    form,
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
  const { url, content } = ask(layer, `${addressOf(layer, objectId)}/deleteAttachments`)
  const { deleteAttachmentResults: results = [] } = await request<{ deleteAttachmentResults?: ResultJSON[] }>(
    {
      url,
      content: { ...content, attachmentIds: ids.join() },
      method: 'POST',
    },
  )
  return ids.map((id, index) => ({ ...resultOf(results[index], objectId), attachmentId: id }))
}

/** In answers about attachments the object id is the attachment's. */
function resultOf(json: ResultJSON | undefined, objectId: number): AttachmentResult {
  const { objectId: attachmentId = -1, success = false, error } = json ?? {}
  const message = error?.description || error?.message || 'The attachment could not be saved.'
  return { objectId, attachmentId, success, error: success ? null : new ServiceError(message, error?.code) }
}

function addressOf(layer: FeatureLayer, objectId: number): string {
  return `${splitAddress(layer.url!).path}/${objectId}`
}

function ask({ url, gdbVersion }: FeatureLayer, address: string) {
  return { url: address, content: { ...splitAddress(url!).parameters, f: 'json', gdbVersion } }
}

/** A link is opened by the browser, which has nothing but the address to prove who asks. */
function withRights(layer: FeatureLayer, address: string): string {
  const token = kernel.id.findCredential(address)?.token
  const query = new URLSearchParams({
    ...splitAddress(layer.url!).parameters,
    ...(layer.gdbVersion && { gdbVersion: layer.gdbVersion }),
    ...(token && { token }),
  }).toString()
  return query ? `${address}?${query}` : address
}
