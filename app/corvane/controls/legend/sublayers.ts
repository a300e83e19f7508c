import withGroups from 'rules/layers/groups'
import make from 'toolkit/make'
import { isInScale } from '../../geometry/scaleUtils'
import type LayerInfo from '../../layers/LayerInfo'
import type Layer from '../../layers/layer'
import type { ServiceLegend } from '../../layers/serviceLegend'
import { _getLayersForScale } from '../../layerUtils'
import serviceRows from './serviceRows'

interface Sublayers {
  layerInfos?: LayerInfo[]
  dynamicLayerInfos?: LayerInfo[] | null
  visibleLayers?: number[]
}

export interface SublayerLook {
  /** The prefix of all element IDs. */
  id: string
  /** The map's scale, to leave out sublayers that are hidden at it. Null includes them. */
  scale: number | null
  respectVisibility: boolean
  alignRight: boolean
  hidesDefault: boolean
  hidden: (number | string)[]
  /** Called with each table of symbols. */
  watch(table: HTMLElement, sublayer: number): void
}

/** The sublayers of a service that have symbols, inside their groups. */
export default function sublayerParts(
  layer: Layer,
  legends: ServiceLegend[],
  look: SublayerLook,
): HTMLElement[] {
  const { layerInfos = [], dynamicLayerInfos, visibleLayers } = layer as Layer & Sublayers
  const { scale, respectVisibility, hidden } = look
  const infos = dynamicLayerInfos ?? layerInfos
  const inScale = scale == null ? null : _getLayersForScale(scale, infos)
  const isDynamic = layer.declaredClass === 'corvane.layers.OrluneDynamicMapServiceLayer'

  const rowsOf = (id: number) => {
    const legend = legends.find(({ layerId }) => layerId === id)
    if (!legend) return []
    const isOut = scale != null && !(isInScale(scale, legend) && layer.isVisibleAtScale(scale))
    if (isOut || (isDynamic && inScale && !inScale.includes(id))) return []
    const tables = serviceRows(legend, layer, { ...look, opacity: layer.opacity })
    for (const table of tables) look.watch(table, id)
    return tables
  }
  const chainOf = withGroups(infos)
  const groupOf = new Map(infos.map((info) => [info, chainOf(info)[1]]))
  const partsBelow = (parent?: LayerInfo): HTMLElement[] =>
    infos
      // `dynamicLayerInfos` may not list the groups. Their layers are then at the top level.
      .filter((info) => groupOf.get(info) === parent && !hidden.includes(info.id))
      .flatMap((info) => {
        const { id, name, subLayerIds } = info
        if (subLayerIds)
          return part(`${look.id}_${id}_group`, name, partsBelow(info), 'corvaneLegendGroupLayer')
        const isOff = respectVisibility && isDynamic && !visibleLayers!.includes(id)
        return isOff ? [] : part(`${look.id}_${id}`, name, rowsOf(id))
      })
  // An image service has no sublayers.
  return infos.length ? partsBelow() : part(`${look.id}_0`, '', rowsOf(0))
}

/** An element for a layer or group, or none if it has no content. */
function part(id: string, name: string, content: HTMLElement[], className = ''): HTMLElement[] {
  if (!content.length) return []
  const element = make('div', className, { id })
  if (name) element.append(make('div', 'corvaneLegendLayerLabel', { textContent: name }))
  element.append(...content)
  return [element]
}
