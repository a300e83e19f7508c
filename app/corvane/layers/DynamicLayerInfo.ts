import LayerInfo, { type LayerInfoJSON } from './LayerInfo'

/** Where a dynamic layer gets its data, such as from a layer of the service itself. */
export interface LayerSourceJSON {
  type: string
  mapLayerId?: number
  gdbVersion?: string
  dataSource?: object
}

export interface LayerSource {
  toJson(): LayerSourceJSON
}

/** A sublayer of a map service, with order, data, and drawing set by the client. */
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
