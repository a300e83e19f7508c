/**
 * An address of any form against that of the page or another, read as browsers do; null for what is none. Not all that
 * the page runs in have a function for it.
 */
export default function absolute(url: string, base = document.baseURI): URL | null {
  try {
    return new URL(url, base)
  } catch {
    return null
  }
}
