/** The window that frames this page, when it may be read. */
export default function parentWindow(): Window | null {
  try {
    const { parent } = window
    // Reading anything of a foreign window throws.
    return parent !== window && parent.location.host ? parent : null
  } catch {
    return null
  }
}
