import type FeatureLayer from '../../../layers/FeatureLayer'
import layerText, { titleOf } from '../layerText'
import ChecksField from './ChecksField'

/** Selects some of the map's layers, by default all. */
export default class LayersField extends ChecksField<FeatureLayer> {
  constructor(label: string, layers: FeatureLayer[]) {
    super(label)
    this.offer(layers, titleOf, true)
  }

  override get title(): string {
    return this.chosen.map(titleOf).join(', ')
  }

  read(): string[] {
    return this.chosen.map((layer) => layerText(layer))
  }
}
