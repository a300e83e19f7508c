import { isSameAddress } from 'corvane/urlUtils'
import findLayersOnMap, { namesOf } from '../findLayersOnMap'
import type { LayerNames } from '../findStoredLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import titlesIn from './titlesIn'

interface Found {
  /** From top to bottom, as on the map. */
  layers: LayerInfo[]
  /** The current names of the tab's layers, or the stored names of those that the map doesn't have. */
  names: LayerNames[]
  /** The titles of layers that the map doesn't have, or doesn't have yet. */
  missing: string[]
  /** Like `missing`, but without layers whose service just doesn't respond. */
  gone: string[]
  /**
   * Whether none of the layers has the URL that the tab was set up for: either they only have the same title, or the
   * service has moved.
   */
  isReplaced: boolean
}

/**
 * The layers on the map that a tab is set up for, from top to bottom. Older tabs only store titles, and use all layers
 * with these titles. If several layers have the same title, and the tab also stores the URL that its fields were
 * selected from, it uses only the layer with that URL. For the weather, layers can be groups.
 */
export default function findLayers(infos: LayerInfo[], tab: TabConfig): Found {
  const { type, layers = '', layerNames, advConfig, advStat } = tab
  const all = infos.flatMap((info) => info.subtree).filter((info) => type === 'weather' || info.isLeaf())
  const titles = all.map(({ title = '' }) => title)
  // If someone has changed the titles by hand, use layers with the new titles, whatever their URL.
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

/** Whether a tab's text consists of the titles of these layers. Spaces and letter case don't matter. */
export function isTextOf(names: LayerNames[], layers = ''): boolean {
  const bare = (text: string) => text.replace(/\s/g, '').toLowerCase()
  return bare(layers) === bare([...new Set(names.map(({ title }) => title))].join())
}

/** Finds layers by title. Letter case counts only if there is an exact match. */
function called(title: string, all: LayerInfo[]): LayerInfo[] {
  const exact = all.filter((info) => info.title === title)
  return exact.length ? exact : all.filter((info) => info.title?.toLowerCase() === title.toLowerCase())
}
