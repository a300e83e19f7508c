/** The name under which a record has a field, which others may write in another case. */
export default function keyIn(attributes: Record<string, unknown>, name: string): string | undefined {
  if (Object.hasOwn(attributes, name)) return name
  const wanted = name.toLowerCase()
  return Object.keys(attributes).find((key) => key.toLowerCase() === wanted)
}
