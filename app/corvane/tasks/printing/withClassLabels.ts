/*
 * Copies a renderer's JSON and sets each class's label by position, so the JSON must list its
 * classes in the same order as the labels from `getClassLabels`.
 */
import { getClassLabels } from '../../controls/legend/createClassRows'
import type FeatureLayer from '../../layers/FeatureLayer'
import type { AnyRenderer } from '../../renderers/jsonUtils'
import type Renderer from '../../renderers/Renderer'
import type { RendererJSON } from '../../renderers/Renderer'

/** Gives the classes of a renderer the same labels as in the page's legend. */
export default function withClassLabels(
  json: RendererJSON,
  renderer: Renderer | null,
  layer: Partial<FeatureLayer>,
): RendererJSON {
  const typedRenderer = renderer as AnyRenderer | null
  if (typedRenderer?.type !== 'uniqueValue' && typedRenderer?.type !== 'classBreaks') return json
  const labels = getClassLabels(typedRenderer, layer)
  const name = typedRenderer.type === 'uniqueValue' ? 'uniqueValueInfos' : 'classBreakInfos'
  const infos = (json[name] ?? []) as object[]
  // Neither the given JSON nor its classes are changed. With no list in the JSON, the copy gets an
  // empty one.
  return { ...json, [name]: infos.map((info, index) => ({ ...info, label: labels[index] })) }
}
