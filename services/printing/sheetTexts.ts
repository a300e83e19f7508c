/** The texts on the sheet. The page sends translations. */
const english = {
  scale: 'Scale ${scale}',
  scaleInMiddle: 'Scale ${scale} at map center',
  legendContinued: 'Legend (continued)',
  missing: 'Missing from this map: ${layers}',
  incomplete: 'Incomplete on this map: ${layers}',
  otherValues: 'Other',
  dotValue: '1 dot = ${value} ${unit}',
  high: 'High',
  low: 'Low',
}
export type SheetTexts = typeof english

const maxLength = 200

export function readTexts(pageTexts: Partial<Record<string, unknown>> | null | undefined): SheetTexts {
  const valid = Object.entries(pageTexts ?? {}).filter(
    ([name, text]) =>
      Object.hasOwn(english, name) && typeof text === 'string' && text && text.length <= maxLength,
  )
  return { ...english, ...Object.fromEntries(valid) }
}

/** Replaces placeholders such as "${scale}" in a text. */
export function fill(text: string, values: Record<string, string>): string {
  return text.replace(/\$\{(\w+)\}/g, (_, name) => (Object.hasOwn(values, name) ? values[name] : ''))
}
