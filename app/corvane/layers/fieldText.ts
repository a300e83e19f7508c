import * as texts from 'rules/fields/fieldText'
import { formatFor, type ValueFormat } from 'rules/fields/fieldText'
import type { DescribedFields } from 'rules/fields/getCodedValueName'
import { locale } from 'toolkit/i18n'
import { safeUrl } from 'toolkit/links'
import { escapeHTML, type Markup } from 'toolkit/template'

export {
  type CodedDomain,
  type DescribedFields,
  nameOf,
  type SubType,
  typeOf,
} from 'rules/fields/getCodedValueName'
export { formatFor, type ValueFormat }

/** Formats an attribute for users, in the same way everywhere on the page. */
export default function fieldText(
  attributes: Record<string, unknown>,
  name: string,
  layer?: DescribedFields | null,
  format?: ValueFormat | null,
): string {
  return texts.default(attributes, name, layer ?? {}, localeOptions(), format)
}

export function numberText(value: number, format?: ValueFormat | null): string {
  return texts.numberText(value, localeOptions(), format)
}

/** Formats the numbers of a list alike. */
export function numberTexts(values: number[]): string[] {
  const format = formatFor(values)
  return values.map((value) => numberText(value, format))
}

export function dateText(value: unknown, format?: string): string {
  return texts.dateText(value, localeOptions(), format)
}

function localeOptions() {
  return { language: locale.current }
}

/** Converts a text to markup. A URL becomes a link. */
export function linkedText(text: string): Markup {
  const [markup, url] = [escapeHTML(text), text.trim()]
  if (!/^(https?:\/\/|mailto:)\S+$/i.test(url) || !safeUrl(url)) return markup
  return `<a href="${escapeHTML(url)}" target="_blank" rel="noopener noreferrer">${markup}</a>` as Markup
}
