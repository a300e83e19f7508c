import withTimeout from 'toolkit/withTimeout'
import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { AttachmentInfo } from '../../../layers/features/attachments'
import request from '../../../request'

/** Limits for reading attachments before their features are deleted. */
const most = { features: 10, bytes: 20_000_000, milliseconds: 5000 }

/** The attachments of deleted features. Null stands for one that couldn't be read. */
export type DeletedFiles = Map<Graphic, (File | null)[]>

/**
 * Adds the attachments of features that are about to be deleted to `known`, so that an undo can restore them. If an
 * earlier attempt has already deleted a feature, the files that it read are kept.
 */
export default async function readFiles(
  layer: FeatureLayer,
  features: Graphic[],
  known: DeletedFiles,
): Promise<void> {
  const found = await findFiles(layer, features)
  for (const [feature, files] of found)
    if (!known.has(feature) || (files.length && !files.includes(null))) known.set(feature, files)
}

async function findFiles(layer: FeatureLayer, features: Graphic[]): Promise<DeletedFiles> {
  if (!layer.hasAttachments || !layer.isServed) return new Map()
  if (features.length > most.features) return new Map(features.map((feature) => [feature, [null]]))
  const end = Date.now() + most.milliseconds
  const inTime = <T>(answer: Promise<T>) =>
    withTimeout(end - Date.now(), answer).catch((error) => {
      console.warn('Undo won’t restore all attachments of the deleted features.', error)
      return null
    })
  const idOf = ({ attributes }: Graphic) => attributes[layer.objectIdField] as number
  const lists = await Promise.all(
    features.map((feature) => inTime(layer.queryAttachmentInfos(idOf(feature)))),
  )
  const bytes = lists.flat().reduce((sum, info) => sum + (info?.size ?? 0), 0)
  const isMuch = bytes > most.bytes
  const files = lists.map((infos) =>
    infos ? Promise.all(infos.map((info) => (isMuch ? null : inTime(readFile(info))))) : [null],
  )
  return new Map((await Promise.all(files)).map((all, index) => [features[index]!, all]))
}

async function readFile({ url, name, contentType: type, size }: AttachmentInfo): Promise<File> {
  const blob = await request<Blob>({ url, handleAs: 'blob', timeout: most.milliseconds })
  // The server may send an error page as if it were the file.
  if (size && blob.size !== size) throw new Error(`The server returned something other than ${name}.`)
  return new File([blob], name, { type })
}
