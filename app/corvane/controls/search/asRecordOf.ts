import Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import type FeatureLayer from '../../layers/FeatureLayer'

/** A template that writes what was found in a layer as it would on that layer: with its names for codes, and its attachments. */
export default function asRecordOf(layer: FeatureLayer, template: InfoTemplate): InfoTemplate {
  const recordOf = ({ geometry, attributes, markup }: Graphic) =>
    Object.assign(new Graphic(geometry, null, attributes), { _layer: layer, markup })
  return new InfoTemplate(
    (found) => template.getTitle(recordOf(found)),
    (found) => template.getContent(recordOf(found)),
  )
}
