import * as formats from 'rules/texts/formats'
import { locale } from './i18n'

/** Writes dates as the page's reader does. */
export function dateFormat(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  return formats.dateFormat(options, { language: locale.current })
}

/** Writes numbers as the page's reader does. */
export function numberFormat(options: Intl.NumberFormatOptions): Intl.NumberFormat {
  return formats.numberFormat(options, { language: locale.current })
}
