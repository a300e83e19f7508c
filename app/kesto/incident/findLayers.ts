import { isSameUrl } from 'corvane/urlUtils'
import findLayersOnMap, { namesOf } from '../findLayersOnMap'
import type { LayerNames } from '../findStoredLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import parseTitles from './parseTitles'

interface FoundLayers {
  /** From top to bottom, as on the map. */
  layers: LayerInfo[]
  /** The current names of the tab's layers, or the stored names of those that the map doesn't have. */
  names: LayerNames[]
  /** The titles of layers that the map doesn't have, or doesn't have yet. */
  missing: string[]
  /** Like `missing`, but without layers whose service just doesn't respond. */
  removed: string[]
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
export default function findLayers(infos: LayerInfo[], tab: TabConfig): FoundLayers {
  const { type, layers = '', layerNames, advConfig, advStat } = tab
  const all = infos.flatMap((info) => info.subtree).filter((info) => type === 'weather' || info.isLeaf())
  const titles = all.map(({ title = '' }) => title)
  // If someone has changed the titles by hand, use layers with the new titles, whatever their URL.
  const isEditedByHand = !!layerNames && !hasSameTitles(layerNames, layers)
  const url = isEditedByHand ? '' : (advConfig ?? advStat)?.url
  const stored =
    (!isEditedByHand && layerNames) ||
    parseTitles(layers, titles).map((title): LayerNames => ({ title, url }))
  const matches = findLayersOnMap(stored, all, namesOf, infos[0]?.map)
  const hasOtherUrl = (info: LayerInfo) => !isSameUrl(info.getUrl(), url)
  const found = stored.map(({ id, title }, index) => {
    const match = matches[index]
    if (id || match === null) return match ? [match] : []
    const namesakes = findByTitle(title ?? '', all)
    return url && namesakes.length > 1
      ? namesakes.filter((info) => !hasOtherUrl(info)).slice(0, 1)
      : namesakes
  })
  const missing = stored.flatMap(({ title, id }, index) =>
    found[index]!.length ? [] : { title: title || id || '', isUnavailable: matches[index] === null },
  )
  return {
    layers: all.filter((info) => found.flat().includes(info)),
    names: stored.flatMap((names, index) => (found[index]!.length ? found[index]!.map(namesOf) : names)),
    missing: missing.map(({ title }) => title),
    removed: missing.flatMap(({ title, isUnavailable }) => (isUnavailable ? [] : title)),
    isReplaced: !layerNames && !!url && found.flat().length > 0 && found.flat().every(hasOtherUrl),
  }
}

/** Whether a tab's text consists of the titles of these layers. Spaces and letter case don't matter. */
export function hasSameTitles(names: LayerNames[], titles = ''): boolean {
  const normalize = (text: string) => text.replace(/\s/g, '').toLowerCase()
  return normalize(titles) === normalize([...new Set(names.map(({ title }) => title))].join())
}

/** Finds layers by title. Letter case counts only if there is an exact match. */
function findByTitle(title: string, all: LayerInfo[]): LayerInfo[] {
  const exact = all.filter((info) => info.title === title)
  return exact.length ? exact : all.filter((info) => info.title?.toLowerCase() === title.toLowerCase())
}
