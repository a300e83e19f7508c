/** The services' names of styles are the class's own with a prefix: "corvaneSLS" + "LongDash". */
export function styleFromJson(
  prefix: string,
  name: unknown,
  styles: Record<string, string>,
): string | undefined {
  const text = typeof name === 'string' && name.startsWith(prefix) ? name.slice(prefix.length) : ''
  return Object.keys(styles).find((style) => styles[style] === text)
}
