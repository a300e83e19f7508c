import type Renderer from './Renderer'
import type { RendererJSON } from './Renderer'
import { isLength, sizeRangeAt, variableToJson } from './visualVariables'

/** Converts a renderer for services that draw at a given scale; null if only the page can draw it. */
export default function forServices(renderer: Renderer, scale: number): RendererJSON | null {
  const { type, visualVariables } = renderer
  const { attributeField } = renderer as { attributeField?: unknown }
  const isOwn =
    ['temporal', 'vectorField', 'scaleDependent'].includes(type) ||
    typeof attributeField === 'function' ||
    visualVariables?.some((variable) => typeof variable.field !== 'string' || isLength(variable))
  if (isOwn) return null
  if (!visualVariables) return renderer.toJson()
  const variables = visualVariables.map((variable) => {
    const range = variable.type === 'sizeInfo' ? sizeRangeAt(variable, scale) : null
    return variableToJson({ ...variable, ...range })
  })
  return { ...renderer.toJson(), visualVariables: variables }
}
