import {
  type CodedDomain,
  dateText,
  linkedText,
  nameOf,
  numberText,
  type SubType,
  typeOf,
  type ValueFormat,
} from 'corvane/layers/fieldText'
import type { Markup } from 'toolkit/template'

/** Formats single values whose type the caller knows; `corvane/layers/fieldText` finds out the type itself. */
const fieldFormatter = {
  getFormattedDate(value: unknown, format?: ValueFormat | null): string {
    return value == null || value === '' ? '' : dateText(value, format?.dateFormat)
  },

  getFormattedNumber(value: unknown, format?: ValueFormat | null): string {
    return typeof value === 'number' ? numberText(value, format) : String(value ?? '')
  },

  getCodedValue(domain: CodedDomain | null | undefined, value: unknown): string {
    return nameOf(value, domain) ?? String(value ?? '')
  },

  /** Null if the domain has no name for the value. */
  getFormattedCodedValue(domain: CodedDomain | null | undefined, value: unknown): string | null {
    return nameOf(value, domain) ?? null
  },

  getTypeName(value: unknown, types?: SubType[] | null): string {
    return typeOf(value, types)?.name ?? String(value ?? '')
  },

  /** A URL becomes a link, and all other text stays text. */
  getFormattedUrl(value: unknown): Markup {
    return linkedText(String(value ?? ''))
  },
}

export default fieldFormatter
