/*
 * Overwrites the labels in a copy of a renderer's JSON with those from `classLabels`, pairing the
 * nth class with the nth label.
 */
import { classLabels } from '../../controls/legend/classRows'
import type FeatureLayer from '../../layers/FeatureLayer'
import type { AnyRenderer } from '../../renderers/jsonUtils'
import type Renderer from '../../renderers/Renderer'
import type { RendererJSON } from '../../renderers/Renderer'

/** Gives the classes of a renderer the same labels as in the page's legend. */
export default function withClassNames(
  json: RendererJSON,
  renderer: Renderer | null,
  layer: Partial<FeatureLayer>,
): RendererJSON {
  const known = renderer as AnyRenderer | null
  // A missing renderer ends here too, because `?.` yields undefined, and the caller gets back the
  // same object, not a copy.
  if (known?.type !== 'uniqueValue' && known?.type !== 'classBreaks') return json
  const labels = classLabels(known, layer)
  const name = known.type === 'uniqueValue' ? 'uniqueValueInfos' : 'classBreakInfos'
  const infos = (json[name] ?? []) as object[]
  return { ...json, [name]: infos.map((info, index) => ({ ...info, label: labels[index] })) }
}
