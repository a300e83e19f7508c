import Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import type FeatureLayer from '../../layers/FeatureLayer'

/** Makes a template treat search results as records of their layer, with names for codes and with attachments. */
export default function createRecordTemplate(layer: FeatureLayer, template: InfoTemplate): InfoTemplate {
  const toRecord = ({ geometry, attributes, markup }: Graphic) =>
    Object.assign(new Graphic(geometry, null, attributes), { _layer: layer, markup })
  return new InfoTemplate(
    (graphic) => template.getTitle(toRecord(graphic)),
    (graphic) => template.getContent(toRecord(graphic)),
  )
}
