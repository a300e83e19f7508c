/**
 * An address, or null for what is none. `URL.canParse` errs in some versions of Node once it was called often, and the
 * error that follows names the base with all that it holds.
 */
export default function readURL(text: string, base?: URL | string): URL | null {
  try {
    return new URL(text, base)
  } catch {
    return null
  }
}
