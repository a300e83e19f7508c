import { dateFormat } from 'toolkit/formats'

const longDate = { year: 'numeric', month: 'long', day: 'numeric' } as const
const minuteFormat = { hour: 'numeric', minute: '2-digit' } as const
const secondFormat = { ...minuteFormat, second: '2-digit' } as const
const millisecondFormat = { ...secondFormat, fractionalSecondDigits: 3 } as const

/** Formats a start and an end precisely enough to tell them apart. Without an end, formats the start's date. */
export default function describeTime(start: Date, end: Date | null): { from: string; to?: string } {
  if (!end) return { from: formatDate(start, longDate) }
  const { date, time, isDateRepeated } = selectFormats(start, end)
  return {
    from: formatDate(start, { ...date, ...time }),
    to: formatDate(end, isDateRepeated ? { ...date, ...time } : time),
  }
}

function selectFormats(start: Date, end: Date) {
  const isSame = (...parts: ('Month' | 'Date' | 'Hours' | 'Minutes' | 'Seconds')[]) =>
    parts.every((part) => start[`get${part}`]() === end[`get${part}`]())
  const years = end.getFullYear() - start.getFullYear()
  if (years) return { date: years > 10 ? ({ year: 'numeric' } as const) : longDate, isDateRepeated: true }
  if (!isSame('Month')) return { date: longDate, isDateRepeated: true }
  if (!isSame('Date')) {
    const isNextDay = end.getDate() - start.getDate() === 1
    return { date: longDate, time: isNextDay ? minuteFormat : {}, isDateRepeated: true }
  }
  if (!isSame('Hours', 'Minutes')) return { date: longDate, time: minuteFormat, isDateRepeated: false }
  return { date: longDate, time: isSame('Seconds') ? millisecondFormat : secondFormat, isDateRepeated: false }
}

function formatDate(date: Date, format: Intl.DateTimeFormatOptions = {}): string {
  return dateFormat(format).format(date)
}
