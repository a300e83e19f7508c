import { substitute } from '../../lang'
import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import { formatNumber } from './fields/NumbersField'
import utils from './utils'

/** In characters. The service accepts 64 MB, and encoding makes many characters three times as long. */
const maxLength = 15_000_000

/** A layer as the service expects it: its URL, or its features if they are only on the page. `ids` limits them. */
export default function serializeLayer(layer: FeatureLayer, ids?: (number | string)[]): string {
  const { objectIdField } = layer
  const input = utils.constructAnalysisInputLyrObj(layer)
  if ('url' in input) {
    const clauses = [input.filter, ids && `${objectIdField} IN (${ids.map(Number).join()})`].filter(Boolean)
    const filter = clauses.length > 1 ? `(${clauses.join(') AND (')})` : clauses[0]
    return JSON.stringify({ ...input, filter })
  }
  const { layerDefinition, featureSet } = input
  const texts = ids?.map(String)
  const features = (featureSet?.features ?? []).filter(
    ({ attributes }) => !texts || texts.includes(String(attributes?.[objectIdField])),
  )
  const name = titleOf(layer)
  const text = JSON.stringify({
    layerDefinition: { ...layerDefinition, name },
    featureSet: { ...featureSet, features },
  })
  if (text.length <= maxLength) return text
  const count = formatNumber(features.length)
  throw new Error(substitute({ name, count }, analysis.analysisTools.form.tooLargeLayer))
}

export function titleOf({ title, name, id }: { title?: string; name?: string; id: string }): string {
  return title || name || id
}
