import within from 'toolkit/within'
import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import request from '../../../request'

/** What is worth waiting for before features are deleted. */
const most = { features: 10, bytes: 20_000_000, milliseconds: 5000 }

/**
 * The files of features that are about to be deleted, so that an undo brings them back, too. None at all where there
 * are too many to wait for.
 */
export default async function readFiles(
  layer: FeatureLayer,
  features: Graphic[],
): Promise<Map<Graphic, File[]>> {
  if (!layer.hasAttachments || !layer.isServed || features.length > most.features) return new Map()
  const read = async () => {
    const lists = await Promise.all(
      features.map(({ attributes }) => layer.queryAttachmentInfos(attributes[layer.objectIdField] as number)),
    )
    const bytes = lists.flat().reduce((sum, { size = 0 }) => sum + size, 0)
    if (bytes > most.bytes) return new Map<Graphic, File[]>()
    const files = lists.map((infos) =>
      Promise.all(
        infos.map(async ({ url, name, contentType: type }) => {
          const blob = await request<Blob>({ url, handleAs: 'blob', timeout: most.milliseconds })
          return new File([blob], name, { type })
        }),
      ),
    )
    return new Map((await Promise.all(files)).map((all, index) => [features[index]!, all]))
  }
  try {
    return await within(most.milliseconds, read())
  } catch (error) {
    console.warn('An undo won’t bring back the attachments of what is deleted.', error)
    return new Map()
  }
}
