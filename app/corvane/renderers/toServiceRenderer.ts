/*
 * Decides whether a service can draw a renderer and, if so, returns its JSON with size ranges
 * worked out for the given scale.
 */
import type Renderer from './Renderer'
import type { RendererJSON } from './Renderer'
import { isGroundLength, sizeRangeAt, variableToJson } from './visualVariables'

/** Converts a renderer for services that draw at a given scale; null if only the page can draw it. */
export default function toServiceRenderer(renderer: Renderer, scale: number): RendererJSON | null {
  const { type, visualVariables } = renderer
  const { attributeField } = renderer as { attributeField?: unknown }
  const isPageOnly =
    ['temporal', 'vectorField', 'scaleDependent'].includes(type) ||
    typeof attributeField === 'function' ||
    visualVariables?.some((variable) => typeof variable.field !== 'string' || isGroundLength(variable))
  if (isPageOnly) return null
  if (!visualVariables) return renderer.toJson()
  const variables = visualVariables.map((variable) => {
    // A size limit can itself be a variable that depends on the scale. The range replaces such
    // limits with the sizes at this scale before `variableToJson` converts them.
    const range = variable.type === 'sizeInfo' ? sizeRangeAt(variable, scale) : null
    return variableToJson({ ...variable, ...range })
  })
  return { ...renderer.toJson(), visualVariables: variables }
}
