import { formatDate, parseDate } from './geoprocessing/datePattern'

/** A date as a tool's input or output, with the pattern of its text. */
export default class GPDate {
  readonly declaredClass = 'corvane.tasks.Date'
  format = 'EEE MMM dd HH:mm:ss zzz yyyy'
  date = new Date()

  constructor(json?: { date: string; format?: string | null } | null) {
    if (json?.format) this.format = json.format
    if (json) this.date = parseDate(json.date, this.format)
  }

  toJson(): { date: string; format: string } {
    const { date, format } = this
    return { date: formatDate(date, format), format }
  }
}
