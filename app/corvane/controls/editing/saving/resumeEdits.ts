import FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import type CorvaneMap from '../../../map'
import KeptFile from '../../../unsaved/KeptFile'
import { takeKept } from '../../../unsaved/keepWork'
import { isFor } from '../../../unsaved/keptLayer'
import Upload, { type KeptUpload } from '../attachments/Upload'
import EditSaver from './EditSaver'
import { editOf, type KeptEdit } from './keptEdits'

type Kept = KeptEdit | KeptUpload

/** Saves what earlier pages of this application hadn't saved when they were closed. */
export default async function resumeEdits(map: CorvaneMap): Promise<void> {
  const all = map.graphicsLayerIds.flatMap((id) => {
    const layer = map.getLayer(id)
    return layer instanceof FeatureLayer && layer.isServed ? layer : []
  })
  await Promise.allSettled(all.map((layer) => whenLoaded(layer)))
  const layers = all.filter(({ loaded }) => loaded)
  const saves = new EditSaver(map)
  const layerFor = (work: Kept) => layers.find((layer) => isFor(layer, work))
  await takeKept<Kept>(
    (work) => ['edit', 'file'].includes(work.kind) && !!layerFor(work),
    (work) =>
      work.kind === 'file' ? resumeFile(work, layerFor(work)!) : resumeEdit(work, layerFor(work)!, saves),
  )
}

async function resumeFile(work: KeptUpload, layer: FeatureLayer): Promise<void> {
  const kept = await KeptFile.find(work.file)
  if (kept) new Upload(kept, { layer, objectId: work.objectId }, work)
}

async function resumeEdit(work: KeptEdit, layer: FeatureLayer, saves: EditSaver): Promise<void> {
  const files = await Promise.all(work.files.map((key) => KeptFile.find(key)))
  const edit = editOf(
    work,
    layer,
    files.filter((file) => !!file),
  )
  if (work.isDraft) saves.offer(edit, work.user)
  else saves.resume(edit, work.user)
}
