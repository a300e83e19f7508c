import '../css/Legend.css'
import type Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { locale } from 'toolkit/i18n'
import Loading from 'toolkit/Loading'
import make from 'toolkit/make'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import _EventedWidget from './_EventedWidget'
import createLayerPart, { isWMS, type LoadLegend } from './legend/createLayerPart'
import HoverLabel from './legend/HoverLabel'
import { expandParts, getLegendLayers, type LegendLayerInfo } from './legend/layers'

export type { LegendLayerInfo }

export interface LegendOptions {
  map?: CorvaneMap
  /** By default, all layers of the map that have a legend. */
  layerInfos?: LegendLayerInfo[] | null
  /** Leaves out what isn't visible at the map's scale. */
  respectCurrentMapScale?: boolean
  /** Leaves out layers that are turned off. */
  respectVisibility?: boolean
  /** The side on which the symbols are: one of the class's constants. */
  arrangement?: number
  /** Updates the legend when the map or its layers change. */
  autoUpdate?: boolean
}

const texts = jsapi.widgets.legend
/** After these events, a layer's symbols may look different. */
const layerEvents = [
  'visibility-change',
  'opacity-change',
  'scale-range-change',
  'renderer-change',
  'drawing-change',
  'rendering-change',
] as const
/**
 * Milliseconds to wait for more responses, so that the legend doesn't jump with each of them while someone reads it.
 */
const groupingDelay = 300
let count = 0

/**
 * Explains the symbols of the map's layers, the topmost layer first. `_createLegend` immediately adds an element for
 * each layer, with the ID "<legend's ID>_<layer's ID>". Parts that a service has to supply are filled later, even if
 * they have been moved by then.
 */
export default class Legend extends _EventedWidget {
  static readonly ALIGN_LEFT = 0
  static readonly ALIGN_RIGHT = 1

  override readonly declaredClass = 'corvane.controls.Legend'
  readonly id: string
  map: CorvaneMap | null
  layerInfos: LegendLayerInfo[] | null
  /** The layers in the latest build, the bottom one first. */
  layers: Layer[] = []
  /** Whether each build uses the layers that the map has at that time. */
  useAllMapLayers: boolean
  /** IDs of sublayers to leave out, by the ID of their layer. */
  hideLayersInLegend: Record<string, (number | string)[]> = {}
  respectCurrentMapScale: boolean
  respectVisibility: boolean
  autoUpdate: boolean
  alignRight: boolean

  #isUsable: boolean
  #hoverLabel: HoverLabel
  #listeners: Handle | null = null
  /** The requests for parts that a service has to supply. */
  #loaders: Loading<() => void>[] = []
  #timer = 0
  /** Counts builds, because only the latest one may update the message. */
  #buildCount = 0

  constructor(options: LegendOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'corvaneLegend' }, node)
    this.id = this.domNode.id ||= `corvaneLegend${++count}`
    this.map = options.map ?? null
    this.layerInfos = options.layerInfos ?? null
    this.useAllMapLayers = !this.layerInfos
    this.respectCurrentMapScale = options.respectCurrentMapScale !== false
    this.respectVisibility = options.respectVisibility !== false
    this.autoUpdate = options.autoUpdate !== false
    this.alignRight = options.arrangement === Legend.ALIGN_RIGHT
    this.#hoverLabel = new HoverLabel(this.id)
    this.#isUsable = !!this.map && !!node
    if (!this.map) console.error("corvane.controls.Legend: unable to find the 'map' property in parameters")
    else if (!node) console.error('corvane.controls.Legend: must specify a container for the legend')

    const isRightToLeft = /^(ar|he)(-|$)/i.test(locale.current)
    this.domNode.dir = isRightToLeft ? 'rtl' : 'ltr'
    this.domNode.classList.add(this.alignRight === isRightToLeft ? 'corvaneLegendLeft' : 'corvaneLegendRight')
  }

  /** Builds the legend. Each call rebuilds it. */
  override startup(): void {
    super.startup()
    if (!this.#isUsable || this.destroyed) return
    if (this.map!.loaded) this._createLegend()
    else this.own(this.map!.once('load', () => this.refresh()))
  }

  /** Schedules a rebuild of the legend. Several calls in a row cause only one. */
  refresh(layerInfos?: LegendLayerInfo[]): void {
    if (layerInfos) {
      this.layerInfos = layerInfos
      this.useAllMapLayers = false
    }
    this.#timer ||= window.setTimeout(() => {
      this.#timer = 0
      this.startup()
    })
  }

  override destroy(): void {
    clearTimeout(this.#timer)
    this.#listeners?.remove()
    for (const loader of this.#loaders) loader.end()
    this.#hoverLabel.hide()
    super.destroy()
  }

  _createLegend(): void {
    const buildId = ++this.#buildCount
    this.#hoverLabel.hide()
    const visibleInfos = this.#collectLayers()
    this.#addListeners()

    const message = make('div', 'corvaneLegendMsg', {
      id: `${this.id}_msg`,
      role: 'status',
      textContent: `${texts.NLS_creatingLegend}...`,
    })
    this.domNode.replaceChildren(message)
    const { id, alignRight, respectVisibility, respectCurrentMapScale } = this
    const options = { id, alignRight, respectVisibility, respectCurrentMapScale, hover: this.#hoverLabel }
    const [scale, level] = [this.map!.getScale(), this.map!.getLevel()]
    const pendingParts = visibleInfos.flatMap((info) => {
      const { layer } = info
      const part = createLayerPart(info, {
        ...options,
        scale,
        level,
        hidden: this.hideLayersInLegend[layer.id] ?? [],
      })
      // The last layer is the topmost. WMS layers go below all others.
      if (part) this.domNode[isWMS(layer) ? 'append' : 'prepend'](part.element)
      return part?.load ? [{ element: part.element, load: part.load }] : []
    })
    const pending = this.#load(pendingParts)
    const isLoading = this.layers.some(({ loaded, loadError }) => !loaded && !loadError)
    const finish = () => {
      if (buildId === this.#buildCount && !isLoading) message.textContent = texts.NLS_noLegend
    }
    if (pending.length) void Promise.all(pending).then(finish)
    else finish()
  }

  /** Fills the parts that a service has to supply. Those that arrive soon appear together. */
  #load(pendingParts: { element: HTMLElement; load: LoadLegend }[]): Promise<void>[] {
    const requests = pendingParts.map(({ load }) => load())
    const grouping = Promise.race([Promise.allSettled(requests), wait(groupingDelay)])
    for (const loader of this.#loaders) loader.end()
    this.#loaders = pendingParts.map(({ element, load }, index) => {
      let initialRequest: Promise<() => void> | undefined = requests[index]
      const awaitRequest = async () => {
        const request = initialRequest ?? load(true)
        initialRequest = undefined
        const show = await request
        await grouping
        return show
      }
      return new Loading(element, awaitRequest, (show) => show())
    })
    return this.#loaders.map((loader) => loader.run())
  }

  #collectLayers(): LegendLayerInfo[] {
    const infos: LegendLayerInfo[] = this.useAllMapLayers
      ? getLegendLayers(this.map!).map((layer) => ({ layer }))
      : this.layerInfos!.filter(({ layer }) => layer?.hasLegend)
    this.layers = infos.map(({ layer }) => layer)
    const isShown = ({ layer }: LegendLayerInfo) => layer.loaded && (layer.visible || !this.respectVisibility)
    return infos
      .filter(isShown)
      .flatMap((info) => expandParts(info, this.hideLayersInLegend[info.layer.id]))
      .filter(isShown)
  }

  /** Rebuilds the legend when a layer finishes loading and, with `autoUpdate`, after changes. */
  #addListeners(): void {
    this.#listeners?.remove()
    const refresh = () => this.refresh()
    const { map, layers } = this
    const listeners = layers
      .filter(({ loaded, loadError }) => !loaded && !loadError)
      .flatMap((layer) => [layer.on('load', refresh), layer.on('error', refresh)])
    if (this.autoUpdate) {
      if (this.respectCurrentMapScale) listeners.push(map!.on('zoom-end', refresh))
      if (this.useAllMapLayers)
        for (const event of ['layer-add', 'layer-remove', 'layers-reordered'] as const)
          listeners.push(map!.on(event, refresh))
      for (const layer of layers as Evented[])
        for (const event of layerEvents) listeners.push(layer.on(event, refresh))
    }
    this.#listeners = handles(...listeners)
  }
}

function wait(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds))
}
