/** The window that frames this page, if the page has access to it. */
export default function parentWindow(): Window | null {
  try {
    const { parent } = window
    // Reading a property of a window from another origin throws.
    return parent !== window && parent.location.host ? parent : null
  } catch {
    return null
  }
}
