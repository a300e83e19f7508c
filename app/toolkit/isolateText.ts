/** On right-to-left pages, keeps text in other scripts in order, and in its place in the sentence. */
export default function isolateText(text: unknown): string {
  return document.documentElement.dir === 'rtl' ? `\u2068${text}\u2069` : String(text)
}
