import ClassBreaksRenderer from './ClassBreaksRenderer'
import type { RendererJSON } from './Renderer'
import SimpleRenderer from './SimpleRenderer'
import UniqueValueRenderer from './UniqueValueRenderer'

const classes = { simple: SimpleRenderer, uniqueValue: UniqueValueRenderer, classBreaks: ClassBreaksRenderer }
type AnyRenderer = InstanceType<(typeof classes)[keyof typeof classes]>

/** The renderer of a services' record, none for a kind that isn't known here. */
export function fromJson(json: RendererJSON | null | undefined): AnyRenderer | null {
  const Class = classes[json?.type as keyof typeof classes]
  return json && Class ? new Class(json) : null
}
