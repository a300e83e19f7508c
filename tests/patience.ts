import { vi } from 'vitest'

/** A busy machine is no reason to fail: what is waited for may take as long as what is polled. */
const patience = 40_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = patience) => waitFor(callback, options)
vi.waitUntil = (callback, options = patience) => waitUntil(callback, options)

// Test files follow one another in one browser, and what a page has kept there is for its own next visit.
for (const storage of [localStorage, sessionStorage]) storage.clear()
for (const piece of document.cookie.split('; ')) {
  // biome-ignore lint/suspicious/noDocumentCookie: cookieStore is missing on plain http pages
  document.cookie = `${piece.split('=')[0]}=; max-age=0; path=/`
}

// Everything is in its place, but the browser needn't paint it.
if (frameElement) (frameElement as HTMLElement).style.opacity = '0'

// Where each module is a file, the usual 250 are full before a test asks for anything.
performance.setResourceTimingBufferSize(5000)
