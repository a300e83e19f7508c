import { nameIn } from '../../../rules/records/keys'
import type { LayerInfo } from '../../../rules/records/readRecords'
import type { LayerEntry } from '../../catalog/types'
import type { DrawingInfo } from '../../maps/drawing/types'
import type { FeatureJson } from '../../maps/prepareFeatures'
import readAll from '../readAll'
import { createPrintable } from './collection'
import { timeText } from './mapService'
import type { PrepareLayer } from './Printable'

interface Description extends LayerInfo, Pick<LayerEntry, 'fields' | 'typeIdField' | 'types'> {
  name: string
  geometryType: string
  copyrightText?: string
  drawingInfo?: DrawingInfo
}

const maxFeatures = 50_000

/** Draws a layer of another server from its features, as the page does. */
const featureLayer: PrepareLayer = async (layer, print) => {
  const { url = '', token, layerDefinition = {} } = layer
  if (!/\/(Map|Feature)Server\/\d+\/?$/i.test(url)) return
  const { reader, view, time } = print
  const description = await reader.json<Description>(url, { token })
  const { name, fields, copyrightText } = description
  const referenceJson = JSON.stringify(view.reference.json)
  const [xmin, ymin, xmax, ymax] = view.box
  const query = {
    where: layerDefinition.definitionExpression || '1=1',
    geometry: JSON.stringify({ xmin, ymin, xmax, ymax }),
    geometryType: 'corvaneGeometryEnvelope',
    spatialRel: 'corvaneSpatialRelIntersects',
    inSR: referenceJson,
    time: timeText(time),
    outSR: referenceJson,
    outFields: '*',
    returnGeometry: true,
    token,
    maxAllowableOffset: (xmax - xmin) / view.width / 2,
  }
  const { features, isComplete } = await readAll<FeatureJson>(reader, url, query, description, maxFeatures)
  // Sort the features, so that the same markers are always on top.
  const idField = nameIn(features[0], fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name)
  const idOf = ({ attributes }: FeatureJson) => Number(attributes?.[idField])
  if (idField) features.sort((a, b) => idOf(a) - idOf(b))
  if (!isComplete)
    print.warn(`Only ${features.length} features of the layer "${layer.title ?? name}" are on the map.`)
  const drawingInfo = { ...description.drawingInfo, ...layerDefinition.drawingInfo }
  if (layerDefinition.drawingInfo?.showLabels === false) drawingInfo.labelingInfo = null
  const collection = { ...description, drawingInfo, features, spatialReference: view.reference.json }
  return { ...(await createPrintable([collection], print)), source: copyrightText, isIncomplete: !isComplete }
}
export default featureLayer
