/*
 * Builds the legend section of one layer: a title followed by content from one of three sources.
 * WMS layers show their sublayers' legend images and layers with a renderer show its symbols, both
 * without a request. Other layers show the service's legend: a cached copy is drawn first, and
 * load, if not null, fetches the legend and resolves with the function that draws it. These paths
 * write through the same fill function, so later content replaces earlier content. Hover labels
 * are attached as the tables are made.
 */
import make from 'toolkit/make'
import addToken from '../../io/addToken'
import type FeatureLayer from '../../layers/FeatureLayer'
import type Layer from '../../layers/layer'
import { getCachedLegend, readServiceLegend, type ServiceLegend } from '../../layers/serviceLegend'
import type WMSLayer from '../../layers/WMSLayer'
import createRendererRows from './createRendererRows'
import type HoverLabel from './HoverLabel'
import type { LegendLayerInfo } from './layers'
import createSublayerParts from './sublayers'
import { getFlowUnit, getServiceTitle } from './titles'

export interface PartOptions {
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
 * Requests the legend, and resolves with a function that shows it. With `skipPending`, it doesn't wait for a pending
 * request, but starts over.
 */
export type LoadLegend = (skipPending?: boolean) => Promise<() => void>

/** The legend of one layer. It is hidden while it contains only the title. */
export interface LayerPart {
  element: HTMLElement
  /** Requests the legend from the service. Null if that isn't necessary. */
  load: LoadLegend | null
}

/** Null if the layer has no symbols. */
export default function createLayerPart(info: LegendLayerInfo, options: PartOptions): LayerPart | null {
  const { layer } = info
  const { renderer, layerInfos } = layer as { renderer?: unknown; layerInfos?: object[] }
  // Image layers pass without a renderer or sublayers, because their legend can still come from
  // the service.
  if (!renderer && !layerInfos?.length && layer.kind !== 'image') return null

  const element = make('div', 'corvaneLegendService', { id: `${options.id}_${layer.id}` })
  const title = createTitle(info)
  const fill = (content: HTMLElement[]) => element.replaceChildren(title, ...content)
  // This check only guards the WMS and renderer branch. For service legends, createServiceParts
  // passes the scale on instead.
  const isInScale = !options.respectCurrentMapScale || layer.isVisibleAtScale(options.scale)
  if (isWMS(layer) || renderer) {
    const content = isWMS(layer) ? createImages(layer) : createSymbolRows(info, element.id, options)
    fill(isInScale ? content : [])
    return { element, load: null }
  }
  const fillFrom = (legend: ServiceLegend[]) => fill(createServiceParts(info, element.id, legend, options))
  const cached = getCachedLegend(layer)
  // Drawn right away even if the cached copy is no longer current, so the part needn't stay empty
  // while a request is pending.
  fillFrom(cached?.legend ?? [])
  const load: LoadLegend = async (skipPending) => {
    const legend = await readServiceLegend(layer, skipPending)
    // Nothing on the page changes until the caller runs this function, so it can choose when to
    // show the result.
    return () => fillFrom(legend)
  }
  return { element, load: cached?.isCurrent ? null : load }
}

export function isWMS(layer: Layer): layer is WMSLayer {
  return layer.declaredClass === 'corvane.layers.WMSLayer'
}

function createTitle({ title, layer }: LegendLayerInfo): HTMLElement {
  const element = make('div', 'corvaneLegendServiceTitle', { role: 'heading', ariaLevel: '3' })
  // The URL of a WMS layer would mean nothing to users.
  const defaultTitle = isWMS(layer) ? layer.title || layer.name || layer.id : getServiceTitle(layer)
  const unit = getFlowUnit(layer)
  const textContent = `${title || defaultTitle}${unit && ` (${unit})`}`
  element.append(make('span', 'corvaneLegendServiceLabel', { textContent }))
  return element
}

function createImages({ layerInfos, visibleLayers }: WMSLayer): HTMLElement[] {
  // Sublayers without a legend image are skipped, so the assertion on legendURL below holds.
  return layerInfos
    .filter(({ name, legendURL }) => legendURL && visibleLayers.includes(name))
    .map(({ legendURL }) => {
      const part = make('div', 'corvaneLegendPicture')
      part.append(make('img', '', { alt: '', src: addToken(legendURL!) }))
      return part
    })
}

function createSymbolRows(info: LegendLayerInfo, id: string, options: PartOptions): HTMLElement[] {
  const layer = info.layer as FeatureLayer
  const hidesDefault = info.defaultSymbol === false
  const rows = createRendererRows(layer, { ...options, hidesDefault, opacity: layer.opacity })
  if (!rows.length) return []
  // Takes the number at the end of the URL, before any slashes or query:
  // ".../FeatureServer/3?f=json" gives "3". Without one, the element ID uses "fc_" and the layer's
  // ID, and only the layer-wide hover label can apply.
  const sublayerId = /\/(\d+)\/*(\?|$)/.exec(layer.url ?? '')?.[1]
  const part = make('div', '', { id: `${id}_${sublayerId ?? `fc_${layer.id}`}` })
  part.append(...rows)
  addHoverLabel(info, part, sublayerId, options)
  return [part]
}

function createServiceParts(
  info: LegendLayerInfo,
  id: string,
  legend: ServiceLegend[],
  options: PartOptions,
): HTMLElement[] {
  const { layer, defaultSymbol, hideLayers = [] } = info
  // The general options are spread first, so that the element ID, the scale and the merged hidden
  // list below override those of the same name.
  return createSublayerParts(layer, legend, {
    ...options,
    id,
    scale: options.respectCurrentMapScale ? options.scale : null,
    hidesDefault: defaultSymbol === false,
    hidden: [...hideLayers, ...options.hidden],
    onTableCreated: (table, sublayerId) => addHoverLabel(info, table, sublayerId, options),
  })
}

function addHoverLabel(
  { hoverLabel, hoverLabels }: LegendLayerInfo,
  element: HTMLElement,
  sublayerId: number | string | undefined,
  { hover }: PartOptions,
): void {
  // A label for the whole layer wins over those of sublayers. The ID is compared with null because
  // 0 is a valid sublayer, and it is converted because the one taken from a URL is text.
  const text = hoverLabel || (sublayerId != null && hoverLabels?.[Number(sublayerId)])
  if (text) hover.watch(element, text)
}
