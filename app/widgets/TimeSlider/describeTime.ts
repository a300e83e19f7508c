import { dateFormat } from 'toolkit/formats'

const long = { year: 'numeric', month: 'long', day: 'numeric' } as const
const minutes = { hour: 'numeric', minute: '2-digit' } as const
const seconds = { ...minutes, second: '2-digit' } as const
const milliseconds = { ...seconds, fractionalSecondDigits: 3 } as const

/** Formats a start and an end precisely enough to tell them apart. Without an end, formats the start's date. */
export default function describeTime(start: Date, end: Date | null): { from: string; to?: string } {
  if (!end) return { from: write(start, long) }
  const { date, time, isDateRepeated } = formatsFor(start, end)
  return {
    from: write(start, { ...date, ...time }),
    to: write(end, isDateRepeated ? { ...date, ...time } : time),
  }
}

function formatsFor(start: Date, end: Date) {
  const isSame = (...parts: ('Month' | 'Date' | 'Hours' | 'Minutes' | 'Seconds')[]) =>
    parts.every((part) => start[`get${part}`]() === end[`get${part}`]())
  const years = end.getFullYear() - start.getFullYear()
  if (years) return { date: years > 10 ? ({ year: 'numeric' } as const) : long, isDateRepeated: true }
  if (!isSame('Month')) return { date: long, isDateRepeated: true }
  if (!isSame('Date')) {
    const isNextDay = end.getDate() - start.getDate() === 1
    return { date: long, time: isNextDay ? minutes : {}, isDateRepeated: true }
  }
  if (!isSame('Hours', 'Minutes')) return { date: long, time: minutes, isDateRepeated: false }
  return { date: long, time: isSame('Seconds') ? milliseconds : seconds, isDateRepeated: false }
}

function write(date: Date, format: Intl.DateTimeFormatOptions = {}): string {
  return dateFormat(format).format(date)
}
