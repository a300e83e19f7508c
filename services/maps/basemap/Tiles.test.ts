import { expect, inject, test } from 'vitest'

const light = `${inject('services')}/server/rest/services/Light/MapServer/tile`

test('a tile that several requests wait for is drawn as long as one of them is still waiting', async () => {
  const leaving = new AbortController()
  const ask = (column: number, signal?: AbortSignal) => fetch(`${light}/12/1555/${column}`, { signal })
  const columns = Array.from({ length: 20 }, (_, index) => 980 + index)
  const left = columns.map((column) =>
    ask(column, leaving.signal)
      .then(() => true)
      .catch(() => false),
  )
  // These requests arrive while the first tiles are being drawn.
  await Promise.race(left)
  const wanted = columns.slice(-3).map((column) => ask(column))
  setTimeout(() => leaving.abort(), 20)
  for (const answer of await Promise.all(wanted)) expect(answer.headers.get('content-type')).toBe('image/png')
  await Promise.all(left)
})
