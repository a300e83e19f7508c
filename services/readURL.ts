/**
 * Parses a URL, or returns null if it isn't valid. In some versions of Node, `URL.canParse` is wrong after many calls,
 * and the error that follows contains the whole base URL.
 */
export default function readURL(text: string, base?: URL | string): URL | null {
  try {
    return new URL(text, base)
  } catch {
    return null
  }
}
