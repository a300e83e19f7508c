import isolateText from 'toolkit/isolateText'

/** The maximum number of characters to quote. */
const maxLength = 100

/** Quotes what a user wrote in a sentence of the page, shortened if necessary. */
export default function quote(text: string): string {
  return isolateText(text.length > maxLength ? `${text.slice(0, maxLength)} …` : text)
}
