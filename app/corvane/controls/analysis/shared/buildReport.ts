import { sanitizeHTML } from 'toolkit/html'
import { escapeHTML } from 'toolkit/template'
import { substitute } from '../../../lang'
import analysis from '../../../nls/analysis'

/** A message of the analysis service. `style` is the markup that its text is inserted into. */
export interface ReportMessage {
  message: string | string[]
  messageCode?: string
  params?: Record<string, unknown>
  style: string
}

/** Markup for the page, with escaped texts. The markup around them is sanitized. */
export default function buildReport(
  messages: ReportMessage[],
  texts: Record<string, string> = analysis.analysisMsgCodes,
): string {
  return sanitizeHTML(messages.map((message) => formatMessage(message, texts)).join(''))
}

function formatMessage(
  { message, messageCode = '', params = {}, style }: ReportMessage,
  texts: Record<string, string>,
): string {
  const formatText = (text: string, code: string) => {
    const translated = Object.hasOwn(texts, code) ? texts[code]! : text
    return escapeHTML(Object.keys(params).length ? substitute(params, translated) : translated)
  }
  if (typeof message === 'string') {
    const text = formatText(message, messageCode)
    return style.includes('</') ? style.replace('</', () => `${text}</`) : `${text}${style}`
  }
  if (!Array.isArray(message)) return ''
  const formatted = message.map((text, index) => formatText(text, `${messageCode}_${index}`))
  let next = 0
  return style.replaceAll('</', () => `${formatted[next++] ?? ''}</`)
}
