import type { LayerEntry } from '../../catalog/types'
import type { DrawingInfo } from '../../maps/drawing/types'
import type { FeatureJson } from '../../maps/placeFeatures'
import type { Parameters } from '../AnswerReader'
import { printable } from './collection'
import { timeText } from './mapService'
import type { Kind } from './Printable'

interface Description extends Pick<LayerEntry, 'fields' | 'typeIdField' | 'types'> {
  name: string
  geometryType: string
  copyrightText?: string
  drawingInfo?: DrawingInfo
}

interface Page {
  /** Null for none, in the words of some services. */
  features?: FeatureJson[] | null
  exceededTransferLimit?: boolean
  objectIds?: number[] | null
}

const mostFeatures = 50_000
/** Requests under way together. */
const atOnce = 4

/** A layer of another server is drawn from its features, as the page draws it. */
const featureLayer: Kind = async (layer, print) => {
  const { url = '', token, layerDefinition = {} } = layer
  if (!/\/(Map|Feature)Server\/\d+\/?$/i.test(url)) return
  const { reader, view, time } = print
  const description = await reader.json<Description>(url, { token })
  const { name, fields, copyrightText } = description
  const system = JSON.stringify(view.reference.json)
  const [xmin, ymin, xmax, ymax] = view.box
  const form = {
    outSR: system,
    outFields: '*',
    returnGeometry: true,
    token,
    maxAllowableOffset: (xmax - xmin) / view.width / 2,
  }
  const question = {
    where: layerDefinition.definitionExpression || '1=1',
    geometry: JSON.stringify({ xmin, ymin, xmax, ymax }),
    geometryType: 'corvaneGeometryEnvelope',
    spatialRel: 'corvaneSpatialRelIntersects',
    inSR: system,
    time: timeText(time),
  }
  const ask = (parameters: Parameters) => reader.json<Page>(`${url}/query`, parameters)
  const answer = await ask({ ...form, ...question })
  const { exceededTransferLimit } = answer
  const features = answer.features ?? []
  let isIncomplete = false
  // Old services don't say that there is more; what they hand out at most is a round number.
  if (features.length && (exceededTransferLimit ?? features.length % 100 === 0)) {
    // By their ids all come, however few at once.
    const asked = ask({ ...question, token, returnIdsOnly: true })
    const { objectIds } = await (exceededTransferLimit ? asked : asked.catch((): Page => ({})))
    const ids = objectIds ?? []
    const size = features.length
    const most = ids.length > size ? Math.min(ids.length, mostFeatures) : 0
    const slices = Array.from({ length: Math.ceil(most / size) }, (_, index) =>
      ids.slice(index * size, (index + 1) * size),
    )
    if (slices.length) features.length = 0
    const rest = slices.values()
    await Promise.all(
      Array.from({ length: atOnce }, async () => {
        for (const slice of rest)
          features.push(...((await ask({ ...form, objectIds: slice.join() })).features ?? []))
      }),
    )
    isIncomplete = (!!exceededTransferLimit && !ids.length) || features.length < ids.length
  }
  // Where marks lie upon each other, the same ones are on top each time.
  const key = fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
  const idOf = ({ attributes }: FeatureJson) => Number(key && attributes?.[key])
  if (key) features.sort((a, b) => idOf(a) - idOf(b))
  if (isIncomplete)
    print.warn(`Of the layer "${layer.title ?? name}" only ${features.length} features are on the map.`)
  const drawingInfo = { ...description.drawingInfo, ...layerDefinition.drawingInfo }
  if (layerDefinition.drawingInfo?.showLabels === false) drawingInfo.labelingInfo = null
  const found = { ...description, drawingInfo, features, spatialReference: view.reference.json }
  return { ...(await printable([found], print)), source: copyrightText, isIncomplete }
}
export default featureLayer
