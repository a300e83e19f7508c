import Color from 'corvane/Color'
import type Graphic from 'corvane/graphic'
import Font from 'corvane/symbols/Font'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import ClusterLayerBase, {
  type Cluster,
  type ClusterLayerOptions as Options,
  sizeFor,
} from 'kesto/clusters/ClusterLayerBase'

export interface ClusterLayerOptions extends Omit<Options, 'clusterSize'> {
  clusterSize?: number
  color?: string
  /** The attribute with the number that each feature counts for. */
  countField?: string
  features?: Graphic[] | null
}

/** Draws points close to each other as a single disc with their number. */
export default class ClusterLayer extends ClusterLayerBase {
  color: string
  countField?: string

  constructor({ color = '#ff0000', countField, features, ...options }: ClusterLayerOptions) {
    super({ clusterSize: 100, ...options })
    this.name = options.id
    this.color = color
    this.countField = countField
    if (features) this.setFeatures(features)
  }

  /** The features have to be in the map's coordinate system. */
  setFeatures(features: Graphic[]): void {
    this._features = features
    this.drawClusters()
  }

  setColor(color: string): void {
    this.color = color
    this.drawClusters()
  }

  protected override countOf(members: Graphic[]): number {
    const { countField } = this
    if (!countField) return members.length
    return members.reduce((sum, { attributes }) => sum + (Number(attributes[countField]) || 1), 0)
  }

  protected override createMarkers(cluster: Cluster): Graphic[] {
    const size = sizeFor(cluster.count)
    const label = new TextSymbol(String(cluster.count), new Font('12px', '', '', '', 'Arial'), '#ffffff')
    const symbols = [this.createDisc(size, 0.8), label.setOffset(0, -4)]
    // A single feature has no halo.
    if (cluster.count > 1) symbols.unshift(this.createDisc(1.6 * size, 0.4))
    return symbols.map((symbol) => this.createMarker(cluster, symbol))
  }

  private createDisc(size: number, opacity: number): SimpleMarkerSymbol {
    const [red, green, blue] = this._getSymbolColor()
    return new SimpleMarkerSymbol('circle', size, null, [red, green, blue, opacity])
  }

  /** Slightly darker than the theme's color, so that the number stands out. */
  _getSymbolColor(): [number, number, number] {
    return new Color(this.color).toRgb().map((channel) => Math.round(channel * 0.9)) as [
      number,
      number,
      number,
    ]
  }
}
