import { numberFormat } from 'toolkit/formats'

/** Numbers as people of the page's language write them, with blanks or semicolons between; NaN for what is none. */
export default function readNumbers(text: string): number[] {
  const { digits, group, decimal } = signs()
  const thousands = new RegExp(`(?<![\\d${group}])\\d{1,3}(${group}\\d{3})+(?![\\d${group}])`, 'g')
  return text
    .replace(/\p{Nd}/gu, (digit) => digits.get(digit) ?? digit)
    .replace(thousands, (number) => number.replace(/\D/g, ''))
    .split(decimal === ',' ? /[\s;]+/ : /[\s;,،]+/)
    .filter(Boolean)
    .map((part) => {
      const plain = part.replace(decimal, '.')
      return /^[-+]?(\d+\.?\d*|\.\d+)$/.test(plain) ? Number(plain) : Number.NaN
    })
}

/** How the page's language writes numbers; the sign between thousands as a pattern has it. */
function signs() {
  const format = numberFormat({ useGrouping: true })
  const parts = format.formatToParts(12345.6)
  const signOf = (wanted: string, usual: string) => parts.find(({ type }) => type === wanted)?.value ?? usual
  const digits = new Map(Array.from({ length: 10 }, (_, digit) => [format.format(digit), String(digit)]))
  return { digits, group: signOf('group', ',').replace('.', '\\.'), decimal: signOf('decimal', '.') }
}
