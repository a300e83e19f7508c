import type texts from './nls/strings.json'

/**
 * The content of a box. If it isn't a valid number, `value` is undefined, and `isEmpty` says whether the box is empty.
 */
export interface BoxContent {
  value: number | undefined
  isEmpty: boolean
}

/** Returns the key of the error message, and the invalid box. Distances are checked as they are stored: rounded. */
export default function checkDistances(
  maximum: BoxContent,
  defaultDistance: BoxContent,
): [keyof typeof texts.errorStrings, 'maximum' | 'default'] | null {
  if (maximum.value !== undefined && Math.round(maximum.value) <= 0)
    return ['maximumBufferValueGreaterThanZero', 'maximum']
  if (maximum.isEmpty) return ['invalidMaximumValue', 'maximum']
  if (maximum.value === undefined) return ['bufferErrorString', 'maximum']
  if (defaultDistance.value !== undefined && defaultDistance.value > maximum.value)
    return ['defaultValueLessThanMax', 'default']
  if (defaultDistance.value !== undefined && Math.round(defaultDistance.value) <= 0)
    return ['defaultBufferValueGreaterThanZero', 'default']
  if (defaultDistance.isEmpty) return ['invalidDefaultValue', 'default']
  return defaultDistance.value === undefined ? ['bufferErrorString', 'default'] : null
}
