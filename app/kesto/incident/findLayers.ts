import { isSameAddress } from 'corvane/urlUtils'
import findLayersOnMap, { namesOf } from '../findLayersOnMap'
import type { LayerNames } from '../findStoredLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

interface Found {
  /** As the map has them, from the top. */
  layers: LayerInfo[]
  /** What the tab's layers are called now; those that aren't there, as it knows them. */
  names: LayerNames[]
  /** The titles of those that the map doesn't have, or not yet. */
  missing: string[]
  /** Of these, the ones that aren't only silent. */
  gone: string[]
  /** Whether none of them lies where the tab was set up for: then it is a namesake, or the service has moved. */
  isReplaced: boolean
}

/**
 * The layers that a tab is set up for, among those of the map, from the top. Older tabs know them by their titles: all
 * that bear it are meant, or of several the one at the address that the tab's fields were chosen at. The weather's may
 * be groups.
 */
export default function findLayers(infos: LayerInfo[], tab: TabConfig): Found {
  const { type, layers = '', layerNames, advConfig, advStat } = tab
  const all = infos.flatMap((info) => info.subtree).filter((info) => type === 'weather' || info.isLeaf())
  const titles = all.map(({ title = '' }) => title)
  // Who writes other titles by hand means those, wherever they are.
  const isRewritten = !!layerNames && !isTextOf(layerNames, layers)
  const url = isRewritten ? '' : (advConfig ?? advStat)?.url
  const stored =
    (!isRewritten && layerNames) || titlesIn(layers, titles).map((title): LayerNames => ({ title, url }))
  const single = findLayersOnMap(stored, all, namesOf, infos[0]?.map)
  const isElsewhere = (info: LayerInfo) => !isSameAddress(info.getUrl(), url)
  const found = stored.map(({ id, title }, index) => {
    const one = single[index]
    if (id || one === null) return one ? [one] : []
    const namesakes = called(title ?? '', all)
    return url && namesakes.length > 1
      ? namesakes.filter((info) => !isElsewhere(info)).slice(0, 1)
      : namesakes
  })
  const missing = stored.flatMap(({ title, id }, index) =>
    found[index]!.length ? [] : { title: title || id || '', isSilent: single[index] === null },
  )
  return {
    layers: all.filter((info) => found.flat().includes(info)),
    names: stored.flatMap((names, index) => (found[index]!.length ? found[index]!.map(namesOf) : names)),
    missing: missing.map(({ title }) => title),
    gone: missing.flatMap(({ title, isSilent }) => (isSilent ? [] : title)),
    isReplaced: !layerNames && !!url && found.flat().length > 0 && found.flat().every(isElsewhere),
  }
}

/** Whether a tab's text has just the titles of these layers, in whatever letters. */
export function isTextOf(names: LayerNames[], layers = ''): boolean {
  const bare = (text: string) => text.replace(/\s/g, '').toLowerCase()
  return bare(layers) === bare([...new Set(names.map(({ title }) => title))].join())
}

/** Letter case counts only where it makes a difference. */
function called(title: string, all: LayerInfo[]): LayerInfo[] {
  const exact = all.filter((info) => info.title === title)
  return exact.length ? exact : all.filter((info) => info.title?.toLowerCase() === title.toLowerCase())
}
