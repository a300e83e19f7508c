import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import isDrawnByService from './isDrawnByService'

/**
 * Keeps the widget's feature layers in the configured order, no matter which is added first. The ID of a parameter's
 * layer is the widget's ID followed by the parameter's name.
 */
export default class LayerOrderUtil {
  /** Without a map, only the methods that return names work. */
  constructor(
    private config: GPWidgetConfig | null | undefined,
    private map: CorvaneMap | null = null,
  ) {
    if (config && !config.layerOrder?.length) config.layerOrder = this.getCandidateParamNames(false)
  }

  /** The names of all parameters with features, or only of those with their own layer. */
  getCandidateParamNames(orderableOnly: boolean): string[] {
    const { config } = this
    if (!config) return []
    const outputs = orderableOnly && isDrawnByService(config) ? [] : featureSetsOf(config.outputParams)
    const inputs = featureSetsOf(config.inputParams)
    return [...outputs, ...(orderableOnly ? inputs.filter(isDrawnByUser) : inputs)].map(({ name }) => name)
  }

  getOrderableInput(): string[] {
    return this.sortByLayerOrder(featureSetsOf(this.config?.inputParams).filter(isDrawnByUser))
  }

  getOrderableOutput(): string[] {
    const { config } = this
    return config && !isDrawnByService(config)
      ? this.sortByLayerOrder(featureSetsOf(config.outputParams))
      : []
  }

  /** The index at which to insert a new layer among the map's graphics layers, or -1 for the top. */
  calculateLayerIndex(paramName: string, widgetUID: string): Promise<number> {
    const { map } = this
    if (!map) throw new Error('The map cannot be null in LayerOrderUtil.calculateLayerIndex')
    if (!this.config?.layerOrder?.includes(paramName))
      throw new Error(`${paramName}cannot be found in the orderable params`)
    const index = this.findAdjacentIndex(paramName, widgetUID)
    return index === undefined ? findIndexBelowNotes(map) : Promise.resolve(index)
  }

  /** The index directly below the widget's next higher layer, or else directly above its next lower one. */
  findAdjacentIndex(paramName: string, widgetUID: string): number | undefined {
    const { layerOrder = [] } = this.config ?? {}
    const position = layerOrder.indexOf(paramName)
    const indexOf = (name: string) => this.map!.graphicsLayerIds.indexOf(widgetUID + name)
    const isFound = (index: number) => index >= 0
    const upperIndex = layerOrder.slice(0, Math.max(0, position)).reverse().map(indexOf).find(isFound)
    if (position < 0 || upperIndex !== undefined) return upperIndex
    const lowerIndex = layerOrder
      .slice(position + 1)
      .map(indexOf)
      .find(isFound)
    return lowerIndex === undefined ? undefined : lowerIndex + 1
  }

  /** Adds a layer at its position in the order, unless `signal` aborts before that position is known. */
  async addLayer(layer: Layer, paramName: string, widgetUID: string, signal: AbortSignal): Promise<void> {
    const map = this.map!
    let index = -1
    try {
      index = await this.calculateLayerIndex(paramName, widgetUID)
    } catch (error) {
      console.error((error as Error).message)
      console.warn('Draw result feature set on the top of map')
    }
    if (signal.aborted) return
    // Other layers may have been added in the meantime.
    index = this.findAdjacentIndex(paramName, widgetUID) ?? index
    map.addLayer(layer, index < 0 ? undefined : index)
  }

  private sortByLayerOrder(params: GPParamConfig[]): string[] {
    return (this.config?.layerOrder ?? []).filter((name) => params.some((param) => param.name === name))
  }
}

function featureSetsOf(params: GPParamConfig[] = []): GPParamConfig[] {
  return params.filter(({ dataType }) => dataType === 'GPFeatureRecordSetLayer')
}

function isDrawnByUser({ featureSetMode }: GPParamConfig): boolean {
  return featureSetMode === 'draw'
}

async function findIndexBelowNotes(map: CorvaneMap): Promise<number> {
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const lowest = model.getMapNotesLayerInfoArray().at(-1)
  const { id = '' } = (lowest?.getSubLayers().at(-1) ?? lowest)?.layerObject ?? {}
  return map.graphicsLayerIds.indexOf(id)
}
