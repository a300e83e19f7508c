import { nameIn } from '../../../rules/records/keys'
import type { Described } from '../../../rules/records/readRecords'
import type { LayerEntry } from '../../catalog/types'
import type { DrawingInfo } from '../../maps/drawing/types'
import type { FeatureJson } from '../../maps/placeFeatures'
import readAll from '../readAll'
import { printable } from './collection'
import { timeText } from './mapService'
import type { Kind } from './Printable'

interface Description extends Described, Pick<LayerEntry, 'fields' | 'typeIdField' | 'types'> {
  name: string
  geometryType: string
  copyrightText?: string
  drawingInfo?: DrawingInfo
}

const mostFeatures = 50_000

/** Draws a layer of another server from its features, as the page does. */
const featureLayer: Kind = async (layer, print) => {
  const { url = '', token, layerDefinition = {} } = layer
  if (!/\/(Map|Feature)Server\/\d+\/?$/i.test(url)) return
  const { reader, view, time } = print
  const description = await reader.json<Description>(url, { token })
  const { name, fields, copyrightText } = description
  const system = JSON.stringify(view.reference.json)
  const [xmin, ymin, xmax, ymax] = view.box
  const question = {
    where: layerDefinition.definitionExpression || '1=1',
    geometry: JSON.stringify({ xmin, ymin, xmax, ymax }),
    geometryType: 'corvaneGeometryEnvelope',
    spatialRel: 'corvaneSpatialRelIntersects',
    inSR: system,
    time: timeText(time),
    outSR: system,
    outFields: '*',
    returnGeometry: true,
    token,
    maxAllowableOffset: (xmax - xmin) / view.width / 2,
  }
  const { features, isWhole } = await readAll<FeatureJson>(reader, url, question, description, mostFeatures)
  // Sort the features, so that the same markers are always on top.
  const key = nameIn(features[0], fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name)
  const idOf = ({ attributes }: FeatureJson) => Number(attributes?.[key])
  if (key) features.sort((a, b) => idOf(a) - idOf(b))
  if (!isWhole)
    print.warn(`Only ${features.length} features of the layer "${layer.title ?? name}" are on the map.`)
  const drawingInfo = { ...description.drawingInfo, ...layerDefinition.drawingInfo }
  if (layerDefinition.drawingInfo?.showLabels === false) drawingInfo.labelingInfo = null
  const found = { ...description, drawingInfo, features, spatialReference: view.reference.json }
  return { ...(await printable([found], print)), source: copyrightText, isIncomplete: !isWhole }
}
export default featureLayer
