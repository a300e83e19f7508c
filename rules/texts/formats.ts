/** How somebody writes numbers and dates. */
export interface LocaleOptions {
  /** As browsers name it. */
  language: string
  /** Without one, that of the machine. */
  timeZone?: string
}

/** Formatters are costly to make, and a table or a map asks for thousands of texts. */
const formats = new Map<string, Intl.DateTimeFormat | Intl.NumberFormat>()
/** Who asks a server may name any language. */
const most = 500

/** Writes dates in the years of browsers' own date fields and of what is stored. */
export function dateFormat(
  options: Intl.DateTimeFormatOptions,
  { language, timeZone }: LocaleOptions,
): Intl.DateTimeFormat {
  const dated = { calendar: 'gregory', timeZone, ...options }
  return remember('date', language, dated, () => new Intl.DateTimeFormat(language, dated))
}

/** Writes numbers; what is rounded to nothing has no sign. */
export function numberFormat(
  options: Intl.NumberFormatOptions,
  { language }: LocaleOptions,
): Intl.NumberFormat {
  const signed = { signDisplay: 'negative', ...options } as Intl.NumberFormatOptions
  return remember('number', language, signed, () => new Intl.NumberFormat(language, signed))
}

function remember<T extends Intl.DateTimeFormat | Intl.NumberFormat>(
  kind: string,
  language: string,
  options: object,
  make: () => T,
): T {
  const key = `${kind} ${language} ${JSON.stringify(options)}`
  let format = formats.get(key) as T | undefined
  if (!format) {
    if (formats.size >= most) formats.clear()
    formats.set(key, (format = make()))
  }
  return format
}
