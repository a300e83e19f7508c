import make from 'toolkit/make'
import addressWithToken from '../../io/addressWithToken'
import type FeatureLayer from '../../layers/FeatureLayer'
import type Layer from '../../layers/layer'
import { readServiceLegend, type ServiceLegend, serviceLegendOf } from '../../layers/serviceLegend'
import type WMSLayer from '../../layers/WMSLayer'
import type HoverLabel from './HoverLabel'
import type { LegendLayerInfo } from './layers'
import rendererRows from './rendererRows'
import sublayerParts from './sublayers'
import { flowUnit, serviceTitle } from './titles'

export interface PartLook {
  /** The prefix of all element IDs. */
  id: string
  /** The map's scale and level. */
  scale: number
  level: number
  respectCurrentMapScale: boolean
  respectVisibility: boolean
  alignRight: boolean
  /** IDs of sublayers to leave out. */
  hidden: (number | string)[]
  hover: HoverLabel
}

/**
 * Requests the legend, and resolves with a function that shows it. With `isImpatient`, a pending request is repeated.
 */
export type Ask = (isImpatient?: boolean) => Promise<() => void>

/** The legend of one layer. It is hidden while it contains only the title. */
export interface LayerPart {
  element: HTMLElement
  /** Requests the legend from the service. Null if that isn't necessary. */
  ask: Ask | null
}

/** Null if the layer has no symbols. */
export default function layerPart(info: LegendLayerInfo, look: PartLook): LayerPart | null {
  const { layer } = info
  const { renderer, layerInfos } = layer as { renderer?: unknown; layerInfos?: object[] }
  if (!renderer && !layerInfos?.length && layer.kind !== 'image') return null

  const element = make('div', 'corvaneLegendService', { id: `${look.id}_${layer.id}` })
  const title = titleOf(info)
  const fill = (content: HTMLElement[]) => element.replaceChildren(title, ...content)
  const isInScale = !look.respectCurrentMapScale || layer.isVisibleAtScale(look.scale)
  if (isWMS(layer) || renderer) {
    const content = isWMS(layer) ? picturesOf(layer) : drawnRows(info, element.id, look)
    fill(isInScale ? content : [])
    return { element, ask: null }
  }
  const fillFrom = (legend: ServiceLegend[]) => fill(serviceRows(info, element.id, legend, look))
  const known = serviceLegendOf(layer)
  fillFrom(known?.legend ?? [])
  const ask: Ask = async (isImpatient) => {
    const legend = await readServiceLegend(layer, isImpatient)
    return () => fillFrom(legend)
  }
  return { element, ask: known?.isCurrent ? null : ask }
}

export function isWMS(layer: Layer): layer is WMSLayer {
  return layer.declaredClass === 'corvane.layers.WMSLayer'
}

function titleOf({ title, layer }: LegendLayerInfo): HTMLElement {
  const element = make('div', 'corvaneLegendServiceTitle', { role: 'heading', ariaLevel: '3' })
  // The URL of a WMS layer would mean nothing to users.
  const own = isWMS(layer) ? layer.title || layer.name || layer.id : serviceTitle(layer)
  const unit = flowUnit(layer)
  const textContent = `${title || own}${unit && ` (${unit})`}`
  element.append(make('span', 'corvaneLegendServiceLabel', { textContent }))
  return element
}

function picturesOf({ layerInfos, visibleLayers }: WMSLayer): HTMLElement[] {
  return layerInfos
    .filter(({ name, legendURL }) => legendURL && visibleLayers.includes(name))
    .map(({ legendURL }) => {
      const part = make('div', 'corvaneLegendPicture')
      part.append(make('img', '', { alt: '', src: addressWithToken(legendURL!) }))
      return part
    })
}

function drawnRows(info: LegendLayerInfo, id: string, look: PartLook): HTMLElement[] {
  const layer = info.layer as FeatureLayer
  const hidesDefault = info.defaultSymbol === false
  const rows = rendererRows(layer, { ...look, hidesDefault, opacity: layer.opacity })
  if (!rows.length) return []
  const number = /\/(\d+)\/*(\?|$)/.exec(layer.url ?? '')?.[1]
  const part = make('div', '', { id: `${id}_${number ?? `fc_${layer.id}`}` })
  part.append(...rows)
  watch(info, part, number, look)
  return [part]
}

function serviceRows(
  info: LegendLayerInfo,
  id: string,
  legend: ServiceLegend[],
  look: PartLook,
): HTMLElement[] {
  const { layer, defaultSymbol, hideLayers = [] } = info
  return sublayerParts(layer, legend, {
    ...look,
    id,
    scale: look.respectCurrentMapScale ? look.scale : null,
    hidesDefault: defaultSymbol === false,
    hidden: [...hideLayers, ...look.hidden],
    watch: (table, sublayer) => watch(info, table, sublayer, look),
  })
}

function watch(
  { hoverLabel, hoverLabels }: LegendLayerInfo,
  element: HTMLElement,
  sublayer: number | string | undefined,
  { hover }: PartLook,
): void {
  const text = hoverLabel || (sublayer != null && hoverLabels?.[Number(sublayer)])
  if (text) hover.watch(element, text)
}
