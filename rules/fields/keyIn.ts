/** The name under which a record has a field, which others may write in another case. */
export default function keyIn(attributes: Record<string, unknown>, name: string): string | undefined {
  if (name in attributes) return name
  return Object.keys(attributes).find((key) => key.toLowerCase() === name.toLowerCase())
}
