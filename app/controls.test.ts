import { expect, test } from 'vitest'

/** Every section in one frame, as a desktop and as a phone shows it. */
test.each([
  ['', 1280],
  ['', 390],
  ['?locale=ar', 390],
])('the page of all controls stands, with "%s" in %i pixels', async (query, width) => {
  const frame = Object.assign(document.createElement('iframe'), { src: `/controls.html${query}` })
  frame.style.cssText = `width: ${width}px; height: 800px; border: 0`
  document.body.replaceChildren(frame)
  const root = () => frame.contentDocument?.documentElement
  await expect.poll(() => root()?.dataset['ready'], { timeout: 30_000 }).toBe('true')
  const failures = root()!.querySelectorAll('section > pre')
  expect([...failures].map((failure) => failure.textContent)).toEqual([])
  expect(root()!.querySelectorAll('section').length).toBeGreaterThan(10)
  expect(root()!.scrollWidth).toBe(width)
}, 40_000)
