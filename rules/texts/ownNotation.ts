import { type LocaleOptions, numberFormat } from './formats'

/** A number that a service has written, which is in English, as its reader writes it; other texts stay. */
export default function ownNotation(text: string, localeOptions: LocaleOptions): string {
  // Codes and what has more digits than a number here would come out as something else.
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
