/** The domain of a field: a list of values, or a range. */
interface Limits {
  type?: string
  codedValues?: { code: string | number }[] | null
  range?: [min: number, max: number] | null
}

/** Whether a field with this domain can contain a value. Codes that a service writes as text match, too. */
export default function isAllowed(value: unknown, domain?: Limits | null): boolean {
  const { codedValues, range } = domain ?? {}
  if (range) return Number(value) >= range[0] && Number(value) <= range[1]
  return !codedValues?.length || codedValues.some(({ code }) => String(code) === String(value))
}
