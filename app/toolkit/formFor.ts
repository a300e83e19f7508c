import { locale } from './locale'

/** A text beside a number, in one form for each case that its language tells apart. */
export type Forms = { other: string } & Partial<Record<Intl.LDMLPluralRule, string>>

/** The form that fits a number; many languages do with one text for all. */
export default function formFor(count: number, text: string | Forms): string {
  if (typeof text === 'string') return text
  return text[new Intl.PluralRules(locale.current).select(count)] ?? text.other
}
