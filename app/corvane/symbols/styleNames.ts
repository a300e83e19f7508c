/** Services add a prefix to the names of styles: "corvaneSLS" + "LongDash". */
export function styleFromJson(
  prefix: string,
  name: unknown,
  styles: Record<string, string>,
): string | undefined {
  const text = typeof name === 'string' && name.startsWith(prefix) ? name.slice(prefix.length) : ''
  return Object.keys(styles).find((style) => styles[style] === text)
}
