import writeNotation from 'rules/texts/ownNotation'
import { numberFormat } from './formats'
import { locale } from './i18n'

/** A number as a field holds it: in the page's language, without signs between thousands. */
export function writeNumber(value: number, options: Intl.NumberFormatOptions = {}): string {
  return numberFormat({ maximumFractionDigits: 20, useGrouping: false, ...options }).format(value)
}

/**
 * The number that somebody typed, in any digits, as the page's language writes it or, where it can't be that, the
 * other way round; NaN for what is none. Of two readings, the larger one counts where the other makes no sense.
 */
export function readNumber(text: string, isLarge = false): number {
  const [own, other] = readings(text)
  return Number.isNaN(own) || (isLarge && Math.abs(other) > Math.abs(own)) ? other : own
}

/** Whether people elsewhere would take it for another number, as "1.000" and "1,000". */
export function isAmbiguous(text: string): boolean {
  const [own, other] = readings(text)
  return own !== other && !Number.isNaN(own + other)
}

/** A number that a service has written, which is in English, as the page's language writes it; other texts stay. */
export function ownNotation(text: string): string {
  return writeNotation(text, { language: locale.current })
}

/** Several numbers, with blanks or semicolons between. */
export function readNumbers(text: string): number[] {
  const sign = numberFormat({ useGrouping: true }).formatToParts(12345)[1]!.value
  const group = sign.trim() && sign
  const edge = `[\\d${group}]`
  // Full hundreds are rather numbers of their own: 100 200 300.
  const thousands = `\\d{1,2}(?:[${group || ' '}]\\d{3})+|\\d{3}(?:[${group || ' '}]000)+`
  return simplify(text)
    .replace(new RegExp(`(?<!${edge})(?:${thousands})(?!${edge})`, 'g'), (number) =>
      number.replace(/\D/g, ''),
    )
    .split(decimalSign() === ',' ? /[\s;]+/ : /[\s;,]+/)
    .filter(Boolean)
    .map((part) => readNumber(part))
}

function decimalSign(): string {
  return numberFormat({}).format(1.5).includes(',') ? ',' : '.'
}

/** With the page's own decimal sign, and with the other one. */
function readings(text: string): [number, number] {
  const plain = simplify(text.trim()).trim().replaceAll(' ', "'")
  const [point, comma] = [read(plain, '.', ','), read(plain, ',', '.')]
  return decimalSign() === '.' ? [point, comma] : [comma, point]
}

function read(text: string, decimal: string, group: string): number {
  const whole = `\\d+|[1-9]\\d{0,2}([${group}'])(?:\\d{2,3}\\1)*\\d{3}`
  const pattern = new RegExp(`^[-+]?(?:${whole})?(?:[${decimal}]\\d*)?(?:e[-+]?\\d+)?$`, 'i')
  if (!text || !pattern.test(text)) return Number.NaN
  return Number(text.replaceAll("'", '').replaceAll(group, '').replace(decimal, '.'))
}

/** The digits and signs that every keyboard has, without the marks that steer the direction of writing. */
export function toWestern(text: string): string {
  return text
    .replaceAll('\u3000', ' ')
    .replace(/[\uff01-\uff5e]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/\p{Nd}/gu, westernDigit)
    .replace(/[\p{Pd}−]/gu, '-')
}

/** Of the signs between thousands, what can be nothing else becomes an apostrophe. */
function simplify(text: string): string {
  return toWestern(text)
    .replace(/[’٬]|[^\S \t\r\n]/g, "'")
    .replaceAll('٫', decimalSign())
    .replaceAll('،', ',')
}

/** Every script has its ten digits in a row. */
function westernDigit(digit: string): string {
  const code = digit.codePointAt(0)!
  let first = code
  while (/\p{Nd}/u.test(String.fromCodePoint(first - 1))) first--
  return String((code - first) % 10)
}
