import Color from 'corvane/Color'
import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import type InfoTemplate from 'corvane/InfoTemplate'
import { getFilterKey, readShownFeatures } from 'corvane/layers/features/shownFeatures'
import type { GraphicPointerEvent } from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import { areClicksTaken } from 'corvane/map/takeClicks'
import PopupBase from 'corvane/PopupBase'
import { fromJson as rendererFromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import ClusterLayerBase, { type Cluster, sizeFor } from 'kesto/clusters/ClusterLayerBase'
import cellsOf from 'kesto/clusters/cellsOf'
import symbolUtils from 'kesto/symbolUtils'
import type Handle from 'toolkit/Handle'
import type { LayerRecord, SymbolData } from '../InfoSummaryConfig'
import { createCountSymbol, createDiscSymbol, createIconSymbol, withOpacity } from './clusterSymbols'
import type { Source } from './findSource'
import { symbolFrom } from './symbolRecords'

interface Options {
  id: string
  map: CorvaneMap
  lyrInfo: LayerRecord
  source: Source
  infoTemplate: InfoTemplate | null
}

interface Field {
  fieldName: string
  visible?: boolean
}

/** For this many features, comparing them takes longer than drawing them. */
const maxComparedFeatures = 10_000
/** The map can be panned by this many pixels before the clusters are redrawn. */
const panTolerance = 50
/** Milliseconds between two steps of a flash, and the width of the outline in each. */
const [flashInterval, flashWidths] = [600, [3, 7, 3, 7, 3]]

/** Replaces a layer of points while the panel is open, and clusters those that are close together. */
export default class ClusterLayer extends ClusterLayerBase {
  color = new Color('#ff0000')
  readonly symbolData: SymbolData
  readonly source: Source
  /** Whether the service has returned all features. */
  isComplete = true
  /** The filter that the features were requested with. */
  #filterKey: string | null = null
  #loadController: AbortController | null = null
  /** The view that the clusters were drawn for. */
  #drawnView: { x: number; y: number; resolution: number } | null = null
  /** The graphics that show the features of the selected cluster. */
  #featureGraphics: Graphic[] = []
  #flash: Handle | null = null
  /** The renderer of a layer that the service draws. */
  #renderer: LayerRecord['renderer']

  constructor({ id, map, lyrInfo, source, infoTemplate }: Options) {
    super({ id, map, clusterSize: 120, infoTemplate, visible: false })
    this.name = id
    this.source = source
    this.#renderer = lyrInfo.renderer
    this.symbolData = lyrInfo.symbolData ?? {}
    this.on('click', (event) => this.handleClick(event))
  }

  // Features

  /** Whether the features for the layer's current filter have loaded, or are loading. */
  get isReady(): boolean {
    return (
      !!this.#loadController ||
      (!!this._features && this.#filterKey === getFilterKey(this.source.queryTarget))
    )
  }

  /** Loads the features. Until all have arrived, the layer keeps the previous ones. */
  async loadData(): Promise<void> {
    this.cancelPendingRequests()
    const controller = (this.#loadController = new AbortController())
    try {
      await this.read(controller.signal)
    } catch (error) {
      // A canceled request isn't an error.
      if (!controller.signal.aborted) throw error
    } finally {
      if (this.#loadController === controller) this.#loadController = null
    }
  }

  cancelPendingRequests(): void {
    this.#loadController?.abort()
    this.#loadController = null
  }

  private async read(signal: AbortSignal): Promise<void> {
    const { source } = this
    const filterKey = getFilterKey(source.queryTarget)
    const { spatialReference: outSpatialReference } = this.map
    const query = { outFields: this.fieldNames, returnGeometry: true, outSpatialReference }
    const features: Graphic[] = []
    const pages = readShownFeatures(source.queryTarget, query, { signal })
    for await (const page of pages)
      for (const { geometry, attributes } of page)
        if (geometry) features.push(this.prepareFeature(new Graphic(geometry, null, attributes)))
    signal.throwIfAborted()
    this.#filterKey = filterKey
    this.isComplete = pages.isComplete
    const isSame =
      this._features &&
      features.length < maxComparedFeatures &&
      JSON.stringify(features.map(toComparable)) === JSON.stringify(this._features.map(toComparable))
    if (isSame) return
    this._features = features
    this.clusterFeatures()
  }

  private prepareFeature(graphic: Graphic): Graphic {
    graphic._layer = this.source.queryTarget as Graphic['_layer']
    return graphic.setInfoTemplate(this.infoTemplate)
  }

  /** The fields for the pop-up. All fields, if there is no pop-up or the renderer may need others. */
  private get fieldNames(): string[] {
    const { fieldInfos = [] } = (this.infoTemplate as { info?: { fieldInfos?: Field[] } } | null)?.info ?? {}
    const visibleNames = fieldInfos.filter(({ visible }) => visible).map(({ fieldName }) => fieldName)
    const isPlain = this.layerRenderer?.type === 'simple' && !this.layerRenderer.visualVariables
    const idField = this.source.queryTarget._idField
    return visibleNames.length && isPlain && idField ? [...new Set([idField, ...visibleNames])] : ['*']
  }

  // Clusters

  /** Draws the clusters for the current view. A hidden layer does this later, when it is shown. */
  clusterFeatures(): void {
    this.#drawnView = null
    if (!this._features || !this.visible || !this.map.loaded) return
    const { x, y } = this.map.extent.getCenter()
    this.#drawnView = { x, y, resolution: this.map.getResolution() }
    this.drawClusters()
  }

  /** The number of features in the current view, or null if they haven't loaded yet. */
  count(): number | null {
    const cells = this._features && cellsOf(this._features, this.map, this.clusterSize)
    return cells?.reduce((sum, { members }) => sum + members.length, 0) ?? null
  }

  /** All features are known, but clusters are only drawn for those in the view. */
  override get isLoadedByView(): boolean {
    return this._features?.length !== this.count()
  }

  handleMapExtentChange(): void {
    const { x, y } = this.map.extent.getCenter()
    const resolution = this.map.getResolution()
    const drawn = this.#drawnView
    const hasMoved = (distance: number) => Math.abs(distance) / resolution > panTolerance + 1e-6
    // If the basemap has loaded late, the resolutions of its levels can differ in the last digits.
    const isZoomed = !drawn || Math.abs(drawn.resolution / resolution - 1) > 1e-6
    if (isZoomed || hasMoved(x - drawn.x) || hasMoved(y - drawn.y)) this.clusterFeatures()
  }

  setColor(color: Color): void {
    this.color = color
  }

  protected override createMarkers(cluster: Cluster): Graphic[] {
    const { symbolData, color } = this
    const size = sizeFor(cluster.count) + 5
    const icon = createIconSymbol(symbolData, size)
    if (cluster.count === 1) return [this.drawSingleFeature(cluster, icon)]
    // Ignore the symbol's offset, so that the icon is on the disc.
    if (icon && symbolData.symbolType !== 'CustomSymbol') Object.assign(icon, { xoffset: 0, yoffset: 0 })
    return [createDiscSymbol(symbolData, size, color), icon, createCountSymbol(cluster.count, size)].flatMap(
      (symbol) => (symbol ? this.createMarker(cluster, symbol) : []),
    )
  }

  /** Draws a single feature with the configured symbol, or else with the one that it has without clusters. */
  private drawSingleFeature(cluster: Cluster, icon: MapSymbol | null): Graphic {
    const { symbolType, symbol } = this.symbolData
    const configured =
      symbolType === 'CorvaneSymbol' ? symbolFrom(symbol) : symbolType === 'CustomSymbol' ? icon : null
    return this.createMarker(
      cluster,
      configured ?? this.layerRenderer?.getSymbol(cluster.members[0]!) ?? icon,
    )
  }

  private get layerRenderer(): Renderer | null {
    const { layer } = this.source
    return ('renderer' in layer ? layer.renderer : null) ?? rendererFromJson(this.#renderer)
  }

  // User input

  /** Shows the features of a cluster, on the map and in its pop-up. */
  handleClick({ graphic, mapPoint }: GraphicPointerEvent): void {
    const { infoWindow, showInfoWindowOnClick } = this.map
    const members = graphic.attributes['Data'] as Graphic[] | undefined
    if (!members || !showInfoWindowOnClick || areClicksTaken(this.map)) return
    if (members.length > 1) {
      this.clearSingles()
      this.#featureGraphics = members.map((member) =>
        this.add(new Graphic(member.geometry, this.createDot(), { Count: 1, Data: [member] })),
      )
    }
    if (!this.infoTemplate || !(infoWindow instanceof PopupBase)) return
    infoWindow.setFeatures(members)
    infoWindow.show(mapPoint)
  }

  /** Clicks next to a cluster, or on another tool's area above it, also show its features. */
  override _popupFeaturesOf({ attributes }: Graphic): Graphic[] {
    return attributes['Data'] as Graphic[]
  }

  clearSingles(): void {
    this.removeAll(this.#featureGraphics)
    this.#featureGraphics = []
  }

  private createDot(): SimpleMarkerSymbol {
    return new SimpleMarkerSymbol('circle', 9, null, withOpacity(this.color, 0.5))
  }

  /** Shows where the clusters are when the user turns them on. */
  flashFeatures(): void {
    this.flashGraphics(this.graphics)
  }

  flashSingle(graphic: Graphic): void {
    if (!graphic.symbol) graphic.setSymbol(this.createDot())
    this.flashGraphics([graphic])
  }

  flashGraphics(graphics: Graphic[]): void {
    this.#flash?.remove()
    const originals = graphics.map(({ symbol }) => symbol)
    const setOutlines = (width?: number) => {
      for (const [index, graphic] of graphics.entries()) {
        const symbol = originals[index]
        if (!(symbol instanceof SimpleMarkerSymbol)) continue
        // Change a copy, because the original layer uses the same symbol.
        const copy = width ? symbolUtils.cloneSymbol(symbol) : null
        graphic.setSymbol(copy?.setOutline(new SimpleLineSymbol('solid', this.color, width)) ?? symbol)
      }
    }
    let step = 0
    const timer = setInterval(() => {
      if (step < flashWidths.length) setOutlines(flashWidths[step++])
      else this.#flash?.remove()
    }, flashInterval)
    this.#flash = {
      remove: () => {
        clearInterval(timer)
        this.#flash = null
        setOutlines()
      },
    }
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#flash?.remove()
    this.cancelPendingRequests()
    super._unsetMap(map)
  }
}

/** The values by which two versions of a feature are compared. */
function toComparable({ geometry, attributes }: Graphic) {
  const { x, y } = geometry as Point
  return [x, y, attributes]
}
