import * as formats from 'rules/texts/formats'
import { locale } from './i18n'

/** Formats dates for the page's language. */
export function dateFormat(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  return formats.dateFormat(options, { language: locale.current })
}

/** Formats numbers for the page's language. */
export function numberFormat(options: Intl.NumberFormatOptions): Intl.NumberFormat {
  return formats.numberFormat(options, { language: locale.current })
}
