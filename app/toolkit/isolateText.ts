/** On a page from right to left, a text in other letters keeps its order and its place in the sentence. */
export default function isolateText(text: unknown): string {
  return document.documentElement.dir === 'rtl' ? `\u2068${text}\u2069` : String(text)
}
