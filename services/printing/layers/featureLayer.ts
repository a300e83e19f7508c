import type { DrawingInfo } from '../../maps/drawing/types'
import type { FeatureJson } from '../../maps/placeFeatures'
import { printable } from './collection'
import { timeText } from './mapService'
import type { Kind } from './Printable'

interface Description {
  name: string
  geometryType: string
  copyrightText?: string
  drawingInfo?: DrawingInfo
  maxRecordCount?: number
  advancedQueryCapabilities?: { supportsPagination?: boolean }
}

const mostFeatures = 50_000

/** A layer of another server is drawn from its features, as the page draws it. */
const featureLayer: Kind = async (layer, print) => {
  const { url = '', token, layerDefinition = {} } = layer
  if (!/\/(Map|Feature)Server\/\d+\/?$/i.test(url)) return
  const { reader, view, time, run } = print
  const description = await reader.json<Description>(url, { token })
  const { name, geometryType, copyrightText, advancedQueryCapabilities } = description
  const system = JSON.stringify(view.reference.json)
  const [xmin, ymin, xmax, ymax] = view.box
  const features: FeatureJson[] = []
  let isMore = true
  while (isMore && features.length < mostFeatures) {
    const answer = await reader.json<{ features?: FeatureJson[]; exceededTransferLimit?: boolean }>(
      `${url}/query`,
      {
        where: layerDefinition.definitionExpression || '1=1',
        geometry: JSON.stringify({ xmin, ymin, xmax, ymax }),
        ...{ geometryType: 'corvaneGeometryEnvelope', spatialRel: 'corvaneSpatialRelIntersects' },
        ...{ inSR: system, outSR: system, outFields: '*', returnGeometry: true, token },
        time: timeText(time),
        maxAllowableOffset: (xmax - xmin) / view.width / 2,
        resultOffset: features.length || undefined,
      },
    )
    features.push(...(answer.features ?? []))
    isMore = !!answer.exceededTransferLimit && !!answer.features?.length
    if (isMore && !advancedQueryCapabilities?.supportsPagination) break
  }
  if (isMore)
    run.warn(`Of the layer "${layer.title ?? name}" only ${features.length} features are on the map.`)
  const drawingInfo = { ...description.drawingInfo, ...layerDefinition.drawingInfo }
  if (layerDefinition.drawingInfo?.showLabels === false) drawingInfo.labelingInfo = null
  const found = { name, geometryType, drawingInfo, features, spatialReference: view.reference.json }
  return { ...(await printable([found], print)), source: copyrightText }
}
export default featureLayer
