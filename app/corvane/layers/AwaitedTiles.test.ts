import { afterEach, expect, inject, it } from 'vitest'
import config from '../config'
import AwaitedTiles from './AwaitedTiles'

const { timeout } = config.defaults.io
afterEach(() => {
  config.defaults.io.timeout = timeout
})

it('cancels tiles that a server holds back, but not those that have loaded', async () => {
  config.defaults.io.timeout = 50
  const awaited = new AwaitedTiles()
  const [come, held] = [new Image(), new Image()]
  // Suppress "load": an image can be complete a moment before the browser fires the event.
  come.addEventListener('load', (event) => event.stopImmediatePropagation())
  awaited.add(come)
  awaited.add(held)
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  come.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  const given = new Promise((resolve) => held.addEventListener('error', resolve))
  held.src = `${inject('services')}/switch/never/images/shortcut.png`
  await given
  expect([held.src, come.naturalWidth]).toEqual(['data:,', 9])
})
