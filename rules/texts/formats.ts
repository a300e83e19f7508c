/** The language and time zone in which a user reads numbers and dates. */
export interface LocaleOptions {
  /** A language tag, as in browsers. */
  language: string
  /** The default is the computer's time zone. */
  timeZone?: string
}

/** Creating formatters is slow, and a table or a map needs thousands of texts. */
const formats = new Map<string, Intl.DateTimeFormat | Intl.NumberFormat>()
/** Requests to a server can specify any language, so limit the cache. */
const maxFormats = 500

/** Formats dates in the Gregorian calendar, which browsers' date fields and stored dates use, too. */
export function dateFormat(
  options: Intl.DateTimeFormatOptions,
  { language, timeZone }: LocaleOptions,
): Intl.DateTimeFormat {
  const dateOptions = { calendar: 'gregory', timeZone, ...options }
  return getOrCreate('date', language, dateOptions, () => new Intl.DateTimeFormat(language, dateOptions))
}

/** Formats numbers. One that is rounded to zero has no minus sign. */
export function numberFormat(
  options: Intl.NumberFormatOptions,
  { language }: LocaleOptions,
): Intl.NumberFormat {
  const numberOptions = { signDisplay: 'negative', ...options } as Intl.NumberFormatOptions
  return getOrCreate('number', language, numberOptions, () => new Intl.NumberFormat(language, numberOptions))
}

function getOrCreate<T extends Intl.DateTimeFormat | Intl.NumberFormat>(
  kind: string,
  language: string,
  options: object,
  create: () => T,
): T {
  const key = `${kind} ${language} ${JSON.stringify(options)}`
  let format = formats.get(key) as T | undefined
  if (!format) {
    if (formats.size >= maxFormats) formats.clear()
    formats.set(key, (format = create()))
  }
  return format
}
