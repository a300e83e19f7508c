import LayerInfo, { type LayerInfoJSON } from './LayerInfo'

/** Where a dynamic layer takes its data, such as a layer of the service itself. */
export interface LayerSourceJSON {
  type: string
  mapLayerId?: number
  gdbVersion?: string
  dataSource?: object
}

export interface LayerSource {
  toJson(): LayerSourceJSON
}

/** A layer of a map service whose order, data and drawing the client decides. */
export default class DynamicLayerInfo extends LayerInfo {
  override readonly declaredClass = 'corvane.layers.DynamicLayerInfo'
  source: LayerSource

  constructor(json: LayerInfoJSON & { source?: LayerSourceJSON | LayerSource }) {
    super(json)
    const source = json.source ?? { type: 'mapLayer', mapLayerId: json.id }
    this.source = 'toJson' in source ? source : { toJson: () => source }
  }

  override toJson(): LayerInfoJSON & { source: LayerSourceJSON } {
    return { ...super.toJson(), source: this.source.toJson() }
  }
}
