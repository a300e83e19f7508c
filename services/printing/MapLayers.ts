import type { SKRSContext2D } from '@napi-rs/canvas'
import { numberText } from '../../rules/fields/fieldText'
import { heatHalves } from '../maps/drawing/paintHeat'
import { paintLabels } from '../maps/drawing/paintLayers'
import ServiceFault from '../ServiceFault'
import type { LayerJson, LayoutOptions } from './definition'
import prepare from './layers'
import type { LegendGroup, LegendItem, Print, Printable } from './layers/Printable'
import type { LegendLayer } from './legend'
import sortLegend, { isDrawnByPage } from './legendOrder'
import { fill, type SheetTexts } from './sheetTexts'

interface PreparedLayer {
  layer: LayerJson
  printable: Printable
}

/** The layers of a printed map, from bottom to top, and the names of those that couldn't be read. */
export default class MapLayers {
  readonly missing: string[] = []
  /** Layers that may lack some of their features on this map. */
  readonly incomplete: string[] = []
  #reasons: string[] = []
  #prepared: PreparedLayer[] = []

  constructor(private print: Print) {}

  /** Reports layers that fail as missing. If none can be read, there is nothing to print. */
  async read(layers: LayerJson[]): Promise<void> {
    const outcomes = await Promise.allSettled(layers.map((layer) => prepare(layer, this.print)))
    for (const [index, outcome] of outcomes.entries()) {
      if (outcome.status === 'rejected') this.#reportMissing(layers[index], outcome.reason)
      else if (outcome.value) {
        const { [index]: layer } = layers
        this.#prepared.push({ layer, printable: outcome.value })
        if (outcome.value.isIncomplete) this.incomplete.push(nameOf(layer))
      }
    }
    if (this.missing.length && !this.#prepared.length)
      throw new ServiceFault(400, 'None of the layers on the map could be read.', this.#reasons)
  }

  /** The sources of the data, without duplicates: layers of the same provider repeat them. */
  get sources(): string[] {
    const allSources = this.#prepared.flatMap(({ printable }) => printable.source?.split(';') ?? [])
    return [...new Set(allSources.map((source) => source.trim()).filter(Boolean))]
  }

  async paint(context: SKRSContext2D): Promise<void> {
    const labeledEnd = this.#prepared.findLastIndex(({ printable }) => printable.labeledLayers) + 1
    const firstSketch = this.#prepared.findIndex(({ layer }, index) => index >= labeledEnd && layer.isSketch)
    const sketchStart = firstSketch < 0 ? this.#prepared.length : firstSketch
    await this.#paintEach(context, this.#prepared.slice(0, sketchStart))
    const labeledLayers = this.#prepared.flatMap(({ printable }) => printable.labeledLayers ?? [])
    await paintLabels(context, this.print.view, labeledLayers)
    await this.#paintEach(context, this.#prepared.slice(sketchStart))
  }

  async #paintEach(context: SKRSContext2D, prepared: PreparedLayer[]) {
    for (const { layer, printable } of prepared) {
      context.save()
      try {
        await printable.paint(context)
      } catch (error) {
        // Symbols come from the request and may be invalid.
        this.#reportMissing(layer, error)
      }
      context.restore()
    }
  }

  /** The legends of the layers in the requested order, or else of all layers from top to bottom. */
  async legend({ legendOptions }: LayoutOptions, sheetTexts: SheetTexts): Promise<LegendLayer[]> {
    const allLayers = this.#prepared.map(({ layer }) => ({ id: layer.id!, subLayerIds: undefined })).reverse()
    const legends = (legendOptions?.operationalLayers ?? allLayers).map(async ({ id, subLayerIds }) => {
      const prepared = this.#prepared.find(({ layer }) => layer.id === id)
      if (!prepared) return []
      const { opacity } = prepared.printable
      try {
        const groups = (await prepared.printable.legend?.()) ?? []
        const ids = subLayerIds?.map(String)
        const visibleGroups = groups
          .filter(({ id }) => !ids || ids.includes(String(id)))
          .map((group) => ({
            ...group,
            note: this.#describeDotValue(group, sheetTexts) ?? prepared.layer.subject,
            items: itemsOf(group, prepared.layer, sheetTexts).map((item) => ({ ...item, opacity })),
          }))
          .filter(({ items }) => items.length)
        if (!visibleGroups.length) return []
        const title = String(prepared.layer.title || visibleGroups[0].name)
        // Layers that the page draws and image layers have a single group, which takes the layer's title.
        const isSingle =
          visibleGroups.length === 1 && (isDrawnByPage(prepared.layer) || isImage(prepared.layer))
        return [{ title, groups: isSingle ? [{ ...visibleGroups[0], name: title }] : visibleGroups }]
      } catch {
        this.print.warn(`The legend of "${prepared.layer.title || id}" is missing.`)
        return []
      }
    })
    return (await Promise.all(legends)).flat()
  }

  #describeDotValue({ items }: LegendGroup, sheetTexts: SheetTexts): string | undefined {
    const { type, dotValue, legendOptions } = items[0]?.drawingInfo?.renderer ?? {}
    if (type !== 'dotDensity') return
    const value = numberText(Number(dotValue) || 1, this.print.localeOptions)
    return fill(sheetTexts.dotValue, { value, unit: String(legendOptions?.valueUnit ?? '') }).trim()
  }

  #reportMissing(layer: LayerJson, error: unknown) {
    const name = nameOf(layer)
    const isFault = error instanceof ServiceFault
    if (!isFault) console.error(`The layer "${name}" can't be printed:`, error)
    const reason = isFault ? error.message : 'It can’t be drawn.'
    this.missing.push(name)
    this.#reasons.push(`${name}: ${reason}`)
    this.print.warn(`The layer "${name}" is missing from the map. ${reason}`)
  }
}

/** Heat maps have no classes, only a high and a low end. */
function itemsOf(group: LegendGroup, layer: LayerJson, sheetTexts: SheetTexts): LegendItem[] {
  const { drawingInfo } = group.items[0] ?? {}
  if (drawingInfo?.renderer?.type !== 'heatmap') return sortLegend(group, layer, sheetTexts.otherValues)
  const [high, low] = heatHalves(drawingInfo.renderer)
  return [
    { label: sheetTexts.high, symbol: high, drawingInfo },
    { label: sheetTexts.low, symbol: low, drawingInfo },
  ]
}

function isImage({ url = '' }: LayerJson): boolean {
  return /\/ImageServer\/?$/i.test(url)
}

function nameOf({ title, id }: LayerJson): string {
  return title || id || 'Layer without a name'
}
