import { dateFormat, numberFormat } from './formats'

/** How the page writes dates and numbers, for services that write some on maps. */
export default function localeOptions(): { language: string; timeZone: string } {
  const { locale, calendar, timeZone } = dateFormat({}).resolvedOptions()
  const { numberingSystem } = numberFormat({}).resolvedOptions()
  return { language: new Intl.Locale(locale, { calendar, numberingSystem }).toString(), timeZone }
}
