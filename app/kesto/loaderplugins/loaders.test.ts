import '../testPage'
import { expect, test } from 'vitest'
import loadLibrary from './library-loader'
import loadInOrder from './order-loader'

/** A script from outside the application, with its digest. */
async function createScript(text: string) {
  const url = URL.createObjectURL(new Blob([text], { type: 'text/javascript' }))
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return { url, digest: `sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}` }
}

test('a library is loaded once, and then its extensions in order', async () => {
  const library = await createScript(
    'globalThis.loads = (globalThis.loads ?? 0) + 1; globalThis.$ = { steps: [] }',
  )
  const [a, b] = [await createScript('$.steps.push("a")'), await createScript('$.steps.push("b")')]
  const getUrlWithDigest = ({ url, digest }: typeof library) => `${url}#${digest}`
  const [first, second] = await Promise.all([
    loadLibrary([library, a, b].map(getUrlWithDigest).join()),
    loadLibrary(getUrlWithDigest(library)),
  ])
  expect(first).toBe(second)
  expect(first).toEqual({ steps: ['a', 'b'] })
  expect(globalThis).toHaveProperty('loads', 1)
})

test('a script from elsewhere runs only if its digest matches', async () => {
  const { url } = await createScript('globalThis.foreign = true')
  const { digest } = await createScript('something else')
  for (const source of [url, `${url}#${digest}`, `${url}#none`, '/portal/item.js', 'libs/../../x.js']) {
    await expect(loadLibrary(source)).rejects.toThrow()
  }
  expect(globalThis).not.toHaveProperty('foreign')
})

test('modules are loaded one after the other, until one is missing', async () => {
  await loadInOrder('kesto/OnScreenWidgetPanel')
  await expect(loadInOrder('kesto/OnScreenWidgetPanel,kesto/Nothing')).rejects.toThrow('kesto/Nothing')
})
