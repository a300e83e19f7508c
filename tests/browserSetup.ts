import { vi } from 'vitest'

/** Tests must not fail because the machine is busy. `waitFor` and `waitUntil` may take as long as `expect.poll`. */
const timeout = 40_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = timeout) => waitFor(callback, options)
vi.waitUntil = (callback, options = timeout) => waitUntil(callback, options)

// Test files share one browser, so delete what earlier pages have stored.
for (const storage of [localStorage, sessionStorage]) storage.clear()
for (const cookie of document.cookie.split('; ')) {
  // biome-ignore lint/suspicious/noDocumentCookie: cookieStore is missing on plain http pages
  document.cookie = `${cookie.split('=')[0]}=; max-age=0; path=/`
}

// Lay out the page without painting it.
if (frameElement) (frameElement as HTMLElement).style.opacity = '0'

// If each module is a separate file, the default of 250 entries is used up before a test requests anything.
performance.setResourceTimingBufferSize(5000)
