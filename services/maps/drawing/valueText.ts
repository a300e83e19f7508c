import type { Attributes } from './types'

/** How the one who looks at a picture writes numbers and dates. */
export interface Wording {
  /** As browsers name it. */
  language: string
  timeZone: string
}

/** What a text has to know of a field, to write its values as people read them. */
export interface WrittenField {
  name: string
  type?: string
  /** What codes stand for. */
  codedValues?: { code: unknown; name: string }[]
}

/** What a request says of it may be anything. */
export function readWording({
  language,
  timeZone,
}: {
  language?: unknown
  timeZone?: unknown
} = {}): Wording {
  return {
    language: firstKnown([language, 'en'], (name) => new Intl.DateTimeFormat(name)),
    timeZone: firstKnown([timeZone, 'UTC'], (timeZone) => new Intl.DateTimeFormat('en', { timeZone })),
  }
}

function firstKnown(names: unknown[], use: (name: string) => unknown): string {
  const isKnown = (name: unknown): name is string => {
    try {
      return typeof name === 'string' && !!name && !!use(name)
    } catch {
      return false
    }
  }
  return names.find(isKnown)!
}

/** Formatters are costly to make, and a map has thousands of texts. */
const formats = new Map<string, unknown>()

function remember<T>(key: string, make: () => T): T {
  const known = (formats.get(key) as T | undefined) ?? make()
  if (formats.size > 200) formats.clear()
  formats.set(key, known)
  return known
}

const day = { year: 'numeric', month: 'numeric', day: 'numeric' } as const
const time = { hour: 'numeric', minute: '2-digit' } as const

/** The same words that the page has for a value. */
export default function valueText(
  value: Attributes[string] | Date,
  { name, type, codedValues }: Partial<WrittenField>,
  wording: Wording,
): string {
  if (value == null || value === '') return ''
  const coded = codedValues?.find(({ code }) => String(code) === String(value))
  if (coded) return String(coded.name)
  if (value instanceof Date || type === 'corvaneFieldTypeDate') return momentText(value, wording)
  if (typeof value !== 'number') return String(value)
  const mayHoldYears = !type || type.endsWith('SmallInteger') || yearNames.test(name ?? '')
  return numberText(value, wording, type !== 'corvaneFieldTypeOID' && !(mayHoldYears && mayBeYear(value)))
}

function momentText(value: string | number | boolean | Date, { language, timeZone }: Wording): string {
  const date = new Date(typeof value === 'string' && value.trim() ? Number(value) : (value as number))
  if (Number.isNaN(date.getTime())) return String(value)
  const formats = remember(`${language} ${timeZone}`, () =>
    [day, time].map((options) => new Intl.DateTimeFormat(language, { ...options, timeZone })),
  )
  return formats.map((format) => format.format(date)).join(' ')
}

export function numberText(value: number, { language }: Wording, useGrouping = true): string {
  return remember(
    `${useGrouping} ${language}`,
    () =>
      new Intl.NumberFormat(language, { maximumFractionDigits: 20, useGrouping, signDisplay: 'negative' }),
  ).format(value)
}

/** A number that a service has written, which is in English, as the reader writes it; other texts stay. */
export function ownNotation(text: string, { language }: Wording): string {
  // Codes and what has more digits than a number here would come out as something else.
  const number = /^-?(?!0\d)(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.(\d+))?$/.exec(text)
  if (!number || text.replace(/\D/g, '').length > 15) return text
  const digits = number[1]?.length ?? 0
  return Number(text.replaceAll(',', '')).toLocaleString(language, {
    useGrouping: text.includes(','),
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
}

/** As the page tells years from other numbers: separators would spoil them. */
const yearNames = /year|yr|jahr|jaar|ann[ée]e|año|anno|год|年|년/i

function mayBeYear(value: number): boolean {
  return Number.isInteger(value) && value >= 1000 && value < 3000
}
