import { dateFormat, numberFormat } from './formats'

/** The page's language, calendar, digits, and time zone, for services that write dates and numbers on maps. */
export default function localeOptions(): { language: string; timeZone: string } {
  const { locale, calendar, timeZone } = dateFormat({}).resolvedOptions()
  const { numberingSystem } = numberFormat({}).resolvedOptions()
  return { language: new Intl.Locale(locale, { calendar, numberingSystem }).toString(), timeZone }
}
