/** A record's own name for a field, which others may write in a different case. */
export default function keyIn(attributes: Record<string, unknown>, name: string): string | undefined {
  if (Object.hasOwn(attributes, name)) return name
  const lowercaseName = name.toLowerCase()
  return Object.keys(attributes).find((key) => key.toLowerCase() === lowercaseName)
}
