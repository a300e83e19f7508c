/** The values that a field may have: those of a list, or those between two. */
interface Limits {
  type?: string
  codedValues?: { code: string | number }[] | null
  range?: [least: number, most: number] | null
}

/** Whether a field with such limits may hold a value; also codes that a service writes as texts. */
export default function isAllowed(value: unknown, domain?: Limits | null): boolean {
  const { codedValues, range } = domain ?? {}
  if (range) return Number(value) >= range[0] && Number(value) <= range[1]
  return !codedValues?.length || codedValues.some(({ code }) => String(code) === String(value))
}
