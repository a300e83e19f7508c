import type LayerInfo from '../LayerInfos/LayerInfo'
import type LayerInfos from '../LayerInfos/LayerInfos'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

interface Found {
  /** As the map has them, from the top. */
  layers: LayerInfo[]
  /** The titles of those that it doesn't have, or not yet. */
  missing: string[]
}

/** The layers that a tab names by their titles. The weather's may be groups. */
export default function findLayers(model: LayerInfos, { type, layers = '' }: TabConfig): Found {
  const all = model.getLayerInfoArray().flatMap((info) => info.subtree)
  const names = titlesIn(
    layers,
    all.map(({ title = '' }) => title),
  )
  const byName = names.map((title) =>
    model.findAll({ title }).filter((info) => type === 'weather' || info.isLeaf()),
  )
  const found = byName.flat()
  return {
    layers: all.filter((info) => found.includes(info)),
    missing: names.filter((_, index) => !byName[index]!.length),
  }
}
