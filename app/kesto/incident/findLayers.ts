import type LayerInfo from '../LayerInfos/LayerInfo'
import type LayerInfos from '../LayerInfos/LayerInfos'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

/** The layers that a tab names by their titles. The weather's may be groups, and several. */
export default function findLayers(model: LayerInfos, { type, layers = '' }: TabConfig): LayerInfo[] {
  if (type !== 'weather') return model.findAll({ title: layers }).filter((info) => info.isLeaf())
  const all = model.getLayerInfoArray().flatMap((info) => info.subtree)
  const titles = titlesIn(
    layers,
    all.map(({ title = '' }) => title),
  )
  return all.filter(({ title = '' }) => titles.includes(title))
}

/** Whether services of the web map's layers are silent: what nobody finds may be there. */
export function lacksLayers({ _operLayers, _layerInfos }: LayerInfos): boolean {
  return _operLayers.some(({ id }) => !_layerInfos.some((info) => info.id === id))
}
