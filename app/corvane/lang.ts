/** Whether a value is neither undefined nor null. */
function isDefined<T>(value: T): value is NonNullable<T> {
  return value !== undefined && value !== null
}

/**
 * Replaces `${name}` and `${path.to.name}` in a template with values from a record. Missing values become empty text.
 * Without a template, lists all names and values, one per line.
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

/** Field names can contain dots themselves. */
function valueAt(data: object, path: string): unknown {
  if (Object.hasOwn(data, path)) return (data as Record<string, unknown>)[path]
  let value: unknown = data
  for (const key of path.split('.')) value = (value as Record<string, unknown> | null | undefined)?.[key]
  return value
}

const lang = { isDefined, substitute }

export default lang
export { isDefined, substitute }
