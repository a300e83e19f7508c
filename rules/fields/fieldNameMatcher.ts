/** Returns a function that corrects the case of a field's name to match the layer. */
export default function fieldNameMatcher(names: string[]): (name: string) => string {
  const exact = new Set(names)
  const byLowercase = new Map(names.map((name) => [name.toLowerCase(), name]))
  return (name) => (exact.has(name) ? name : (byLowercase.get(name.toLowerCase()) ?? name))
}
