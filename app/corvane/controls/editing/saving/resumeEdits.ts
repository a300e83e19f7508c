import FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import type CorvaneMap from '../../../map'
import { isForLayer } from '../../../unsaved/layerWork'
import StoredFile from '../../../unsaved/StoredFile'
import { claimWork } from '../../../unsaved/trackWork'
import Upload, { type UnsavedUpload } from '../attachments/Upload'
import EditSaver from './EditSaver'
import { restoreEdit, type UnsavedEdit } from './unsavedEdits'

type EditOrUpload = UnsavedEdit | UnsavedUpload

/** Saves what earlier pages of this application hadn't saved when they were closed. */
export default async function resumeEdits(map: CorvaneMap): Promise<void> {
  const allLayers = map.graphicsLayerIds.flatMap((id) => {
    const layer = map.getLayer(id)
    return layer instanceof FeatureLayer && layer.hasService ? layer : []
  })
  await Promise.allSettled(allLayers.map((layer) => whenLoaded(layer)))
  const layers = allLayers.filter(({ loaded }) => loaded)
  const saver = new EditSaver(map)
  const findLayer = (work: EditOrUpload) => layers.find((layer) => isForLayer(layer, work))
  await claimWork<EditOrUpload>(
    (work) => ['edit', 'file'].includes(work.kind) && !!findLayer(work),
    (work) =>
      work.kind === 'file' ? resumeUpload(work, findLayer(work)!) : resumeEdit(work, findLayer(work)!, saver),
  )
}

async function resumeUpload(work: UnsavedUpload, layer: FeatureLayer): Promise<void> {
  const file = await StoredFile.find(work.file)
  if (file) new Upload(file, { layer, objectId: work.objectId }, work)
}

async function resumeEdit(work: UnsavedEdit, layer: FeatureLayer, saver: EditSaver): Promise<void> {
  const files = await Promise.all(work.files.map((key) => StoredFile.find(key)))
  const edit = restoreEdit(
    work,
    layer,
    files.filter((file) => !!file),
  )
  if (work.isDraft) saver.offerToSave(edit, work.user)
  else saver.resume(edit, work.user)
}
