import { locale } from './i18n'

/** Formatters are costly to make, and a table asks for thousands of texts. */
const formats = new Map<string, Intl.DateTimeFormat | Intl.NumberFormat>()

/** Writes dates in the page's locale, in the years of the browser's own date fields and of what is stored. */
export function dateFormat(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const dated = { calendar: 'gregory', ...options }
  return remember('date', options, () => new Intl.DateTimeFormat(locale.current, dated))
}

/** Writes numbers in the page's locale; what is rounded to nothing has no sign. */
export function numberFormat(options: Intl.NumberFormatOptions): Intl.NumberFormat {
  const signed = { signDisplay: 'negative', ...options } as Intl.NumberFormatOptions
  return remember('number', options, () => new Intl.NumberFormat(locale.current, signed))
}

function remember<T extends Intl.DateTimeFormat | Intl.NumberFormat>(
  kind: string,
  options: object,
  make: () => T,
): T {
  const key = `${kind} ${locale.current} ${JSON.stringify(options)}`
  let format = formats.get(key) as T | undefined
  if (!format) formats.set(key, (format = make()))
  return format
}
