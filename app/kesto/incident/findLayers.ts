import findStoredLayers from '../findStoredLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import layersOutOfReach from '../layersOutOfReach'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

interface Found {
  /** As the map has them, from the top. */
  layers: LayerInfo[]
  /** The titles of those that it doesn't have, or not yet. */
  missing: string[]
}

/**
 * The layers that a tab names by their titles, among those of the map, from the top. Of several with one title, the
 * address that its fields were chosen at tells which is meant; the weather's may be groups, and shows all of them.
 */
export default function findLayers(infos: LayerInfo[], tab: TabConfig): Found {
  const { type, layers = '', advConfig, advStat } = tab
  const isWeather = type === 'weather'
  const all = infos.flatMap((info) => info.subtree).filter((info) => isWeather || info.isLeaf())
  const there = all.map((info) => ({ info, title: info.title, url: info.getUrl() }))
  // One whose service is silent isn't taken for its namesake.
  const away = infos[0] ? layersOutOfReach(infos[0].map) : []
  const names = titlesIn(
    layers,
    all.map(({ title = '' }) => title),
  )
  const url = (advConfig ?? advStat)?.url
  const stored = names.map((title) => ({ title, url }))
  const candidates = [...there, ...away.map(({ title, url }) => ({ info: null, title, url }))]
  const found = findStoredLayers(stored, candidates, (layer) => layer).map((layer) => layer?.info)
  return {
    layers: all.filter((info) => (isWeather ? names.includes(info.title ?? '') : found.includes(info))),
    missing: names.filter((_, index) => !found[index]),
  }
}
