/** Turns the name of a field into the one that its layer has for it, in whatever letters somebody wrote it. */
export default function fieldNameMatcher(names: string[]): (name: string) => string {
  const exact = new Set(names)
  const known = new Map(names.map((name) => [name.toLowerCase(), name]))
  return (name) => (exact.has(name) ? name : (known.get(name.toLowerCase()) ?? name))
}
