/**
 * Resolves a URL against that of the page or another one; null if it is invalid. Some older browsers lack `URL.parse`.
 */
export default function parseUrl(url: string, base = document.baseURI): URL | null {
  try {
    return new URL(url, base)
  } catch {
    return null
  }
}
