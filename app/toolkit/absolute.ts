/** An address of any form against that of the page, read as browsers do; null for what is none. */
export default function absolute(url: string): URL | null {
  try {
    return new URL(url, document.baseURI)
  } catch {
    return null
  }
}
