/** Decodes text from a URL or cookie. If it contains an invalid escape, it is returned unchanged. */
export default function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
