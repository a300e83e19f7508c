import isolateText from 'toolkit/isolateText'

/** Letters that a notice shows. */
const longest = 100

/** What somebody has written, or its beginning, within a sentence of the page's own. */
export default function quote(text: string): string {
  return isolateText(text.length > longest ? `${text.slice(0, longest)} …` : text)
}
