import type FeatureLayer from '../../../layers/FeatureLayer'
import serializeLayer, { titleOf } from '../serializeLayer'
import CheckboxListField from './CheckboxListField'

/** Selects some of the map's layers, by default all. */
export default class LayersField extends CheckboxListField<FeatureLayer> {
  constructor(label: string, layers: FeatureLayer[]) {
    super(label)
    this.setChoices(layers, titleOf, true)
  }

  override get title(): string {
    return this.selected.map(titleOf).join(', ')
  }

  read(): string[] {
    return this.selected.map((layer) => serializeLayer(layer))
  }
}
