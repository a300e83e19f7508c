import { expect, inject, it, vi } from 'vitest'
import { getSymbolImage } from './symbolImages'

it('requests an image again that could not be loaded', async () => {
  const url = `${inject('services')}/files/park.png`
  const whenReady = vi.fn()
  const source = vi.spyOn(HTMLImageElement.prototype, 'src', 'set')
  source.mockImplementationOnce(function (this: HTMLImageElement) {
    this.setAttribute('src', 'data:,')
  })
  expect(getSymbolImage(url, whenReady)).toBeNull()
  const image = source.mock.contexts[0] as HTMLImageElement
  await new Promise((resolve) => image.addEventListener('error', resolve))
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => whenReady.mock.calls.length).toBe(1)
  expect(getSymbolImage(url, whenReady)).toBe(image)
  source.mockRestore()
})
