import { afterEach, expect, inject, it } from 'vitest'
import config from '../config'
import PendingTiles from './PendingTiles'

const { timeout } = config.defaults.io
afterEach(() => {
  config.defaults.io.timeout = timeout
})

it('cancels tiles that a server holds back, but not those that have loaded', async () => {
  config.defaults.io.timeout = 50
  const tiles = new PendingTiles()
  const [loaded, pending] = [new Image(), new Image()]
  // Suppress "load": an image can be complete a moment before the browser fires the event.
  loaded.addEventListener('load', (event) => event.stopImmediatePropagation())
  tiles.add(loaded)
  tiles.add(pending)
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  loaded.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  const canceled = new Promise((resolve) => pending.addEventListener('error', resolve))
  pending.src = `${inject('services')}/switch/never/images/shortcut.png`
  await canceled
  expect([pending.src, loaded.naturalWidth]).toEqual(['data:,', 9])
})
