import FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import type CorvaneMap from '../../../map'
import KeptFile from '../../../unsaved/KeptFile'
import { type KeptWork, takeKept } from '../../../unsaved/keepWork'
import { isFor } from '../../../unsaved/keptLayer'
import Upload, { type KeptUpload } from '../attachments/Upload'
import { editOf, type KeptEdit } from './keptEdits'
import Saves from './Saves'

type Kept = KeptEdit | KeptUpload

/** Saves what pages of this application had not saved when they went. */
export default async function goOn(map: CorvaneMap): Promise<void> {
  const all = map.graphicsLayerIds.flatMap((id) => {
    const layer = map.getLayer(id)
    return layer instanceof FeatureLayer && layer.isServed ? layer : []
  })
  await Promise.allSettled(all.map((layer) => whenLoaded(layer)))
  const layers = all.filter(({ loaded }) => loaded)
  const saves = new Saves(map)
  await takeKept(async (works) => {
    const left: KeptWork[] = []
    for (const work of works as Kept[]) {
      const layer = layers.find((one) => isFor(one, work))
      if (!layer) left.push(work)
      else if (work.kind === 'file') await goOnWithFile(work, layer)
      else await goOnWithEdit(work, layer, saves)
    }
    return left
  })
}

async function goOnWithFile({ file, objectId }: KeptUpload, layer: FeatureLayer): Promise<void> {
  const kept = await KeptFile.find(file)
  if (kept) new Upload(kept, { layer, objectId }, true)
}

async function goOnWithEdit(work: KeptEdit, layer: FeatureLayer, saves: Saves): Promise<void> {
  const files = await Promise.all(work.files.map((key) => KeptFile.find(key)))
  const edit = editOf(
    work,
    layer,
    files.filter((file) => !!file),
  )
  if (work.isDraft) saves.offer(edit)
  else saves.goOn(edit)
}
