/** Whether there is a value at all; zero and the empty text are ones. */
function isDefined<T>(value: T): value is NonNullable<T> {
  return value !== undefined && value !== null
}

/**
 * Fills `${name}` and `${path.to.name}` of a template from a record; a name that it doesn't have gives the empty
 * text. Without a template, all names and values, a line each.
 */
function substitute(data: object, template?: string | null): string {
  if (!template)
    return Object.entries(data)
      .map(([name, value]) => `${name} = ${value ?? ''}`)
      .join('<br/>')
  return template.replace(/\$\{([^{}]+)\}/g, (_, name: string) => {
    const path = name.trim()
    return String(valueAt(data, path) ?? '')
  })
}

/** Field names may hold dots themselves. */
function valueAt(data: object, path: string): unknown {
  if (Object.hasOwn(data, path)) return (data as Record<string, unknown>)[path]
  let value: unknown = data
  for (const key of path.split('.')) value = (value as Record<string, unknown> | null | undefined)?.[key]
  return value
}

const lang = { isDefined, substitute }

export default lang
export { isDefined, substitute }
