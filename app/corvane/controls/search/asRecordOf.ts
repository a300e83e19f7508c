import Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import type FeatureLayer from '../../layers/FeatureLayer'

/** Makes a template treat search results as records of their layer, with names for codes and with attachments. */
export default function asRecordOf(layer: FeatureLayer, template: InfoTemplate): InfoTemplate {
  const recordOf = ({ geometry, attributes, markup }: Graphic) =>
    Object.assign(new Graphic(geometry, null, attributes), { _layer: layer, markup })
  return new InfoTemplate(
    (found) => template.getTitle(recordOf(found)),
    (found) => template.getContent(recordOf(found)),
  )
}
