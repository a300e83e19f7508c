import { type LocaleOptions, numberFormat } from './formats'

/** Converts a number from a service, which writes English, to the user's notation. Other text stays as it is. */
export default function toLocalNotation(text: string, localeOptions: LocaleOptions): string {
  // Codes would change, and so would numbers with more digits than JavaScript can store.
  const number = /^-?(?!0\d)(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.(\d+))?$/.exec(text)
  if (!number || text.replace(/\D/g, '').length > 15) return text
  const digits = number[1]?.length ?? 0
  const options = {
    useGrouping: text.includes(','),
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  }
  return numberFormat(options, localeOptions).format(Number(text.replaceAll(',', '')))
}
