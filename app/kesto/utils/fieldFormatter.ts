import type { ValueFormat } from 'corvane/controls/popup/PopupInfo'
import { dateText, numberText } from 'corvane/controls/popup/valueText'
import { safeUrl } from 'toolkit/links'
import { escapeHTML } from 'toolkit/template'
import type { CodedValue } from './fields'

interface Domain {
  codedValues?: CodedValue[]
}

/** Attribute values as texts, in the formats that pop-ups use. */
const fieldFormatter = {
  getFormattedDate(value: unknown, format?: ValueFormat | null): string {
    return value == null || value === '' ? '' : dateText(value, format?.dateFormat)
  },

  getFormattedNumber(value: unknown, format?: ValueFormat | null): string {
    return typeof value === 'number' ? numberText(value, format) : String(value ?? '')
  },

  getCodedValue(domain: Domain | null | undefined, value: unknown): string {
    return fieldFormatter.getFormattedCodedValue(domain, value) ?? String(value ?? '')
  },

  /** Null for a value that the domain has no name for. */
  getFormattedCodedValue(domain: Domain | null | undefined, value: unknown): string | null {
    return domain?.codedValues?.find(({ code }) => code === value)?.name ?? null
  },

  getTypeName(value: unknown, types?: { id: unknown; name: string }[] | null): string {
    return types?.find(({ id }) => id === value)?.name ?? String(value ?? '')
  },

  /** An address becomes a link, all other text stays text. */
  getFormattedUrl(value: unknown): string {
    const text = String(value ?? '')
    if (!/^(https?|mailto):/i.test(text.trim()) || !safeUrl(text)) return escapeHTML(text)
    return `<a href="${escapeHTML(text.trim())}" target="_blank" rel="noopener noreferrer">${escapeHTML(text)}</a>`
  },
}

export default fieldFormatter
