import { expect, inject, test } from 'vitest'

const light = `${inject('services')}/server/rest/services/Light/MapServer/tile`

test('a tile that several requests wait for is drawn as long as one of them is still waiting', async () => {
  const controller = new AbortController()
  const requestTile = (column: number, signal?: AbortSignal) =>
    fetch(`${light}/12/1555/${column}`, { signal })
  const columns = Array.from({ length: 20 }, (_, index) => 980 + index)
  const aborted = columns.map((column) =>
    requestTile(column, controller.signal)
      .then(() => true)
      .catch(() => false),
  )
  // These requests arrive while the first tiles are being drawn.
  await Promise.race(aborted)
  const remaining = columns.slice(-3).map((column) => requestTile(column))
  setTimeout(() => controller.abort(), 20)
  for (const response of await Promise.all(remaining))
    expect(response.headers.get('content-type')).toBe('image/png')
  await Promise.all(aborted)
})
