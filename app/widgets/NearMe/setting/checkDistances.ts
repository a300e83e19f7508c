import type texts from './nls/strings.json'

/**
 * The content of a box. If it isn't a valid number, `value` is undefined, and `isEmpty` says whether the box is empty.
 */
export interface Entered {
  value: number | undefined
  isEmpty: boolean
}

/** Returns the key of the error message, and the invalid box. Distances are checked as they are stored: rounded. */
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
