import { locale } from './locale'

/** A text that goes with a number, in each plural form of its language. */
export type PluralForms = { other: string } & Partial<Record<Intl.LDMLPluralRule, string>>

/** The plural form for a number. In many languages, the text is a plain string for all numbers. */
export default function formFor(count: number, text: string | PluralForms): string {
  if (typeof text === 'string') return text
  return text[new Intl.PluralRules(locale.current).select(count)] ?? text.other
}
