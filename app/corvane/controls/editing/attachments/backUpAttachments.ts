import withTimeout from 'toolkit/withTimeout'
import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { AttachmentInfo } from '../../../layers/features/attachments'
import request from '../../../request'

/** Limits for reading attachments before their features are deleted. */
const limits = { features: 10, bytes: 20_000_000, milliseconds: 5000 }

/** The attachments of deleted features. Null stands for one that couldn't be read. */
export type DeletedFiles = Map<Graphic, (File | null)[]>

/**
 * Adds the attachments of features that are about to be deleted to `backups`, so that an undo can restore them. If an
 * earlier attempt has already deleted a feature, the files that it read are kept.
 */
export default async function backUpAttachments(
  layer: FeatureLayer,
  features: Graphic[],
  backups: DeletedFiles,
): Promise<void> {
  const found = await downloadAttachments(layer, features)
  for (const [feature, files] of found)
    if (!backups.has(feature) || (files.length && !files.includes(null))) backups.set(feature, files)
}

async function downloadAttachments(layer: FeatureLayer, features: Graphic[]): Promise<DeletedFiles> {
  if (!layer.hasAttachments || !layer.hasService) return new Map()
  if (features.length > limits.features) return new Map(features.map((feature) => [feature, [null]]))
  const deadline = Date.now() + limits.milliseconds
  const withDeadline = <T>(response: Promise<T>) =>
    withTimeout(deadline - Date.now(), response).catch((error) => {
      console.warn('Undo won’t restore all attachments of the deleted features.', error)
      return null
    })
  const idOf = ({ attributes }: Graphic) => attributes[layer.objectIdField] as number
  const lists = await Promise.all(
    features.map((feature) => withDeadline(layer.queryAttachmentInfos(idOf(feature)))),
  )
  const bytes = lists.flat().reduce((sum, info) => sum + (info?.size ?? 0), 0)
  const isTooLarge = bytes > limits.bytes
  const files = lists.map((infos) =>
    infos ? Promise.all(infos.map((info) => (isTooLarge ? null : withDeadline(readFile(info))))) : [null],
  )
  return new Map((await Promise.all(files)).map((all, index) => [features[index]!, all]))
}

async function readFile({ url, name, contentType: type, size }: AttachmentInfo): Promise<File> {
  const blob = await request<Blob>({ url, handleAs: 'blob', timeout: limits.milliseconds })
  // The server may send an error page as if it were the file.
  if (size && blob.size !== size) throw new Error(`The server returned something other than ${name}.`)
  return new File([blob], name, { type })
}
