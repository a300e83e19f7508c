import { vi } from 'vitest'

/** A busy machine is no reason to fail: what is waited for may take as long as what is polled. */
const patience = 20_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = patience) => waitFor(callback, options)
vi.waitUntil = (callback, options = patience) => waitUntil(callback, options)

// Where each module is a file, the usual 250 are full before a test asks for anything.
performance.setResourceTimingBufferSize(5000)
