import type texts from './nls/strings.json'

/** What stands in a box: undefined without a number, which an empty box isn't. */
export interface Entered {
  value: number | undefined
  isEmpty: boolean
}

/** Names the text that says what is wrong with the distances, and the box where it is; they are stored rounded. */
export default function checkDistances(
  maximum: Entered,
  usual: Entered,
): [keyof typeof texts.errorStrings, 'maximum' | 'usual'] | null {
  if (maximum.value !== undefined && Math.round(maximum.value) <= 0)
    return ['maximumBufferValueGreaterThanZero', 'maximum']
  if (maximum.isEmpty) return ['invalidMaximumValue', 'maximum']
  if (maximum.value === undefined) return ['bufferErrorString', 'maximum']
  if (usual.value !== undefined && usual.value > maximum.value) return ['defaultValueLessThanMax', 'usual']
  if (usual.value !== undefined && Math.round(usual.value) <= 0)
    return ['defaultBufferValueGreaterThanZero', 'usual']
  if (usual.isEmpty) return ['invalidDefaultValue', 'usual']
  return usual.value === undefined ? ['bufferErrorString', 'usual'] : null
}
