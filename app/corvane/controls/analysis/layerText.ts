import { substitute } from '../../lang'
import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import { numberText } from './fields/NumbersField'
import utils from './utils'

/** In characters. The service accepts 64 MB, and encoding makes many characters three times as long. */
const largest = 15_000_000

/** A layer as the service expects it: its URL, or its features if they are only on the page. `ids` limits them. */
export default function layerText(layer: FeatureLayer, ids?: number[]): string {
  const { objectIdField } = layer
  const given = utils.constructAnalysisInputLyrObj(layer)
  if ('url' in given) {
    const clauses = [given.filter, ids && `${objectIdField} IN (${ids.join()})`].filter(Boolean)
    const filter = clauses.length > 1 ? `(${clauses.join(') AND (')})` : clauses[0]
    return JSON.stringify({ ...given, filter })
  }
  const { layerDefinition, featureSet } = given
  const features = (featureSet?.features ?? []).filter(
    ({ attributes }) => !ids || ids.includes(Number(attributes?.[objectIdField])),
  )
  const name = titleOf(layer)
  const text = JSON.stringify({
    layerDefinition: { ...layerDefinition, name },
    featureSet: { ...featureSet, features },
  })
  if (text.length <= largest) return text
  const count = numberText(features.length)
  throw new Error(substitute({ name, count }, analysis.analysisTools.form.tooLargeLayer))
}

export function titleOf({ title, name, id }: { title?: string; name?: string; id: string }): string {
  return title || name || id
}
