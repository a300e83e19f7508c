import Color from 'corvane/Color'
import type Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import type InfoTemplate from 'corvane/InfoTemplate'
import { conditionOf, readShown } from 'corvane/layers/features/shownFeatures'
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
import { discOf, iconOf, numberOf, withOpacity } from './clusterSymbols'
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

/** With as many features, comparing them takes longer than drawing them. */
const many = 10_000
/** Pixels that the map may be panned by before the clusters are drawn anew. */
const slack = 50
/** Milliseconds between two steps of a flash, and the width of the outline in each. */
const [pause, widths] = [600, [3, 7, 3, 7, 3]]

/** Stands for a layer of points while the panel is open, and draws those close together as one. */
export default class ClusterLayer extends ClusterLayerBase {
  color = new Color('#ff0000')
  readonly symbolData: SymbolData
  readonly source: Source
  /** Whether the service has kept none of the features back. */
  isWhole = true
  /** The condition that the features were read by. */
  #condition: string | null = null
  #loading: AbortController | null = null
  /** Where the clusters on the map were drawn for. */
  #drawn: { x: number; y: number; resolution: number } | null = null
  /** The members that are shown of a cluster. */
  #singles: Graphic[] = []
  #flash: Handle | null = null
  /** What the layer is drawn by where the page doesn't draw it itself. */
  #renderer: LayerRecord['renderer']

  constructor({ id, map, lyrInfo, source, infoTemplate }: Options) {
    super({ id, map, clusterSize: 120, infoTemplate, visible: false })
    this.name = id
    this.source = source
    this.#renderer = lyrInfo.renderer
    this.symbolData = lyrInfo.symbolData ?? {}
    this.on('click', (event) => this.handleClick(event))
  }

  // The features

  /** Whether the features are there, and are those that the layer is filtered by now. */
  get isReady(): boolean {
    return !!this.#loading || (!!this._features && this.#condition === conditionOf(this.source.described))
  }

  /** Until all of them are there, the layer goes on with those that it has. */
  async loadData(): Promise<void> {
    this.cancelPendingRequests()
    const loading = (this.#loading = new AbortController())
    try {
      await this.read(loading.signal)
    } catch (error) {
      // Who gave it up isn't told that it failed.
      if (!loading.signal.aborted) throw error
    } finally {
      if (this.#loading === loading) this.#loading = null
    }
  }

  cancelPendingRequests(): void {
    this.#loading?.abort()
    this.#loading = null
  }

  private async read(signal: AbortSignal): Promise<void> {
    const { source } = this
    const condition = conditionOf(source.described)
    const { spatialReference: outSpatialReference } = this.map
    const query = { outFields: this.fieldNames, returnGeometry: true, outSpatialReference }
    const features: Graphic[] = []
    const pages = readShown(source.described, query, { signal })
    for await (const page of pages)
      for (const { geometry, attributes } of page)
        if (geometry) features.push(this.member(new Graphic(geometry, null, attributes)))
    signal.throwIfAborted()
    this.#condition = condition
    this.isWhole = pages.isWhole
    const isSame =
      this._features &&
      features.length < many &&
      JSON.stringify(features.map(plain)) === JSON.stringify(this._features.map(plain))
    if (isSame) return
    this._features = features
    this.clusterFeatures()
  }

  private member(graphic: Graphic): Graphic {
    graphic._layer = this.source.described as Graphic['_layer']
    return graphic.setInfoTemplate(this.infoTemplate)
  }

  /** What the pop-up shows and the renderer looks at; all of them where there is no pop-up to tell. */
  private get fieldNames(): string[] {
    const { fieldInfos = [] } = (this.infoTemplate as { info?: { fieldInfos?: Field[] } } | null)?.info ?? {}
    const shown = fieldInfos.filter(({ visible }) => visible).map(({ fieldName }) => fieldName)
    const isPlain = this.ownRenderer?.type === 'simple' && !this.ownRenderer.visualVariables
    const key = this.source.described._ownKey
    return shown.length && isPlain && key ? [...new Set([key, ...shown])] : ['*']
  }

  // The clusters

  /** Draws the clusters of what the map shows now; while nobody sees them, that can wait. */
  clusterFeatures(): void {
    this.#drawn = null
    if (!this._features || !this.visible || !this.map.loaded) return
    const { x, y } = this.map.extent.getCenter()
    this.#drawn = { x, y, resolution: this.map.getResolution() }
    this.drawClusters()
  }

  /** The features in what the map shows; null while they aren't known. */
  count(): number | null {
    const cells = this._features && cellsOf(this._features, this.map, this.clusterSize)
    return cells?.reduce((sum, { members }) => sum + members.length, 0) ?? null
  }

  /** It knows all of them, wherever they are. */
  override get isReadByView(): boolean {
    return this._features?.length !== this.count()
  }

  handleMapExtentChange(): void {
    const { x, y } = this.map.extent.getCenter()
    const resolution = this.map.getResolution()
    const drawn = this.#drawn
    const hasMoved = (by: number) => Math.abs(by) / resolution > slack + 1e-6
    // The levels of a base map that came late differ in the last digits.
    const isZoomed = !drawn || Math.abs(drawn.resolution / resolution - 1) > 1e-6
    if (isZoomed || hasMoved(x - drawn.x) || hasMoved(y - drawn.y)) this.clusterFeatures()
  }

  setColor(color: Color): void {
    this.color = color
  }

  protected override marksOf(cluster: Cluster): Graphic[] {
    const { symbolData, color } = this
    const size = sizeFor(cluster.count) + 5
    const icon = iconOf(symbolData, size)
    if (cluster.count === 1) return [this.single(cluster, icon)]
    // An icon that stands beside its place would stand beside the disc.
    if (icon && symbolData.symbolType !== 'CustomSymbol') Object.assign(icon, { xoffset: 0, yoffset: 0 })
    return [discOf(symbolData, size, color), icon, numberOf(cluster.count, size)].flatMap((symbol) =>
      symbol ? this.mark(cluster, symbol) : [],
    )
  }

  /** A feature by itself has the configured symbol, else the one that it has without clusters. */
  private single(cluster: Cluster, icon: MapSymbol | null): Graphic {
    const { symbolType, symbol } = this.symbolData
    const chosen =
      symbolType === 'CorvaneSymbol' ? symbolFrom(symbol) : symbolType === 'CustomSymbol' ? icon : null
    return this.mark(cluster, chosen ?? this.ownRenderer?.getSymbol(cluster.members[0]!) ?? icon)
  }

  private get ownRenderer(): Renderer | null {
    const { layer } = this.source
    return ('renderer' in layer ? layer.renderer : null) ?? rendererFromJson(this.#renderer)
  }

  // What the user does with them

  /** Shows what a cluster stands for, on the map and in its pop-up. */
  handleClick({ graphic, mapPoint }: GraphicPointerEvent): void {
    const { infoWindow, showInfoWindowOnClick } = this.map
    const members = graphic.attributes['Data'] as Graphic[] | undefined
    if (!members || !showInfoWindowOnClick || areClicksTaken(this.map)) return
    if (members.length > 1) {
      this.clearSingles()
      this.#singles = members.map((member) =>
        this.add(new Graphic(member.geometry, this.dot(), { Count: 1, Data: [member] })),
      )
    }
    if (!this.infoTemplate || !(infoWindow instanceof PopupBase)) return
    infoWindow.setFeatures(members)
    infoWindow.show(mapPoint)
  }

  clearSingles(): void {
    this.removeAll(this.#singles)
    this.#singles = []
  }

  private dot(): SimpleMarkerSymbol {
    return new SimpleMarkerSymbol('circle', 9, null, withOpacity(this.color, 0.5))
  }

  /** Shows where they are to whoever has just switched them on. */
  flashFeatures(): void {
    this.flashGraphics(this.graphics)
  }

  flashSingle(graphic: Graphic): void {
    if (!graphic.symbol) graphic.setSymbol(this.dot())
    this.flashGraphics([graphic])
  }

  flashGraphics(graphics: Graphic[]): void {
    this.#flash?.remove()
    const own = graphics.map(({ symbol }) => symbol)
    const outline = (width?: number) => {
      for (const [index, graphic] of graphics.entries()) {
        const symbol = own[index]
        if (!(symbol instanceof SimpleMarkerSymbol)) continue
        // The renderer's symbols are those of the layer that this one stands for.
        const copy = width ? symbolUtils.cloneSymbol(symbol) : null
        graphic.setSymbol(copy?.setOutline(new SimpleLineSymbol('solid', this.color, width)) ?? symbol)
      }
    }
    let step = 0
    const timer = setInterval(() => {
      if (step < widths.length) outline(widths[step++])
      else this.#flash?.remove()
    }, pause)
    this.#flash = {
      remove: () => {
        clearInterval(timer)
        this.#flash = null
        outline()
      },
    }
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#flash?.remove()
    this.cancelPendingRequests()
    super._unsetMap(map)
  }
}

/** What tells one state of a feature from another. */
function plain({ geometry, attributes }: Graphic) {
  const { x, y } = geometry as Point
  return [x, y, attributes]
}
