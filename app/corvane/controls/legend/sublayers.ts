import createGroupFinder from 'rules/layers/groups'
import make from 'toolkit/make'
import { isInScale } from '../../geometry/scaleUtils'
import type LayerInfo from '../../layers/LayerInfo'
import type Layer from '../../layers/layer'
import type { ServiceLegend } from '../../layers/serviceLegend'
import { _getLayersForScale } from '../../layerUtils'
import createServiceTables from './createServiceTables'

interface Sublayers {
  layerInfos?: LayerInfo[]
  dynamicLayerInfos?: LayerInfo[] | null
  visibleLayers?: number[]
}

export interface SublayerOptions {
  /** The prefix of all element IDs. */
  id: string
  /** The map's scale, to leave out sublayers that are hidden at it. Null includes them. */
  scale: number | null
  respectVisibility: boolean
  alignRight: boolean
  hidesDefault: boolean
  hidden: (number | string)[]
  /** Called with each table of symbols. */
  onTableCreated(table: HTMLElement, sublayerId: number): void
}

/** The sublayers of a service that have symbols, inside their groups. */
export default function createSublayerParts(
  layer: Layer,
  legends: ServiceLegend[],
  options: SublayerOptions,
): HTMLElement[] {
  const { layerInfos = [], dynamicLayerInfos, visibleLayers } = layer as Layer & Sublayers
  const { scale, respectVisibility, hidden } = options
  const infos = dynamicLayerInfos ?? layerInfos
  const idsInScale = scale == null ? null : _getLayersForScale(scale, infos)
  const isDynamic = layer.declaredClass === 'corvane.layers.OrluneDynamicMapServiceLayer'

  const createTables = (id: number) => {
    const legend = legends.find(({ layerId }) => layerId === id)
    if (!legend) return []
    const isOutOfScale = scale != null && !(isInScale(scale, legend) && layer.isVisibleAtScale(scale))
    if (isOutOfScale || (isDynamic && idsInScale && !idsInScale.includes(id))) return []
    const tables = createServiceTables(legend, layer, { ...options, opacity: layer.opacity })
    for (const table of tables) options.onTableCreated(table, id)
    return tables
  }
  const getPathToRoot = createGroupFinder(infos)
  const parents = new Map(infos.map((info) => [info, getPathToRoot(info)[1]]))
  const createParts = (parent?: LayerInfo): HTMLElement[] =>
    infos
      // `dynamicLayerInfos` may not list the groups. Their layers are then at the top level.
      .filter((info) => parents.get(info) === parent && !hidden.includes(info.id))
      .flatMap((info) => {
        const { id, name, subLayerIds } = info
        if (subLayerIds)
          return createPart(`${options.id}_${id}_group`, name, createParts(info), 'corvaneLegendGroupLayer')
        const isHidden = respectVisibility && isDynamic && !visibleLayers!.includes(id)
        return isHidden ? [] : createPart(`${options.id}_${id}`, name, createTables(id))
      })
  // An image service has no sublayers.
  return infos.length ? createParts() : createPart(`${options.id}_0`, '', createTables(0))
}

/** An element for a layer or group, or none if it has no content. */
function createPart(id: string, name: string, content: HTMLElement[], className = ''): HTMLElement[] {
  if (!content.length) return []
  const element = make('div', className, { id })
  if (name) element.append(make('div', 'corvaneLegendLayerLabel', { textContent: name }))
  element.append(...content)
  return [element]
}
