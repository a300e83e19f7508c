import { isSameAddress } from 'corvane/urlUtils'
import findLayersOnMap, { namesOf } from '../findLayersOnMap'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

interface Found {
  /** As the map has them, from the top. */
  layers: LayerInfo[]
  /** The titles of those that it doesn't have, or not yet. */
  missing: string[]
  /** Whether none of them lies where the tab was set up for: then it is a namesake, or the service has moved. */
  isReplaced: boolean
}

/**
 * The layers that a tab names by their titles, among those of the map, from the top. Of several with one title, the
 * address that its fields were chosen at tells which is meant; the weather's may be groups, and shows all of them.
 */
export default function findLayers(infos: LayerInfo[], tab: TabConfig): Found {
  const { type, layers = '', advConfig, advStat } = tab
  const isWeather = type === 'weather'
  const all = infos.flatMap((info) => info.subtree).filter((info) => isWeather || info.isLeaf())
  const names = titlesIn(
    layers,
    all.map(({ title = '' }) => title),
  )
  const url = (advConfig ?? advStat)?.url
  const stored = names.map((title) => ({ title, url }))
  const found = findLayersOnMap(stored, all, namesOf, infos[0]?.map)
  const isElsewhere = (info?: LayerInfo | null) => !!info && !isSameAddress(info.getUrl(), url)
  return {
    layers: all.filter((info) => (isWeather ? names.includes(info.title ?? '') : found.includes(info))),
    missing: names.filter((_, index) => !found[index]),
    isReplaced: !!url && found.length > 0 && found.every(isElsewhere),
  }
}
