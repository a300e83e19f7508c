import { expect, it } from 'vitest'
import changeTexts from './changeTexts'

it('withdraws only its own change, in whatever order they go', () => {
  const texts = { start: 'Click', end: 'Stop' }
  const one = changeTexts(texts, { start: (text) => `${text} (Ctrl)` })
  const other = changeTexts(texts, { start: () => 'Choose', end: (text) => `${text}!` })
  expect(texts).toEqual({ start: 'Choose', end: 'Stop!' })
  one.remove()
  one.remove()
  expect(texts.start).toBe('Choose')
  other.remove()
  expect(texts).toEqual({ start: 'Click', end: 'Stop' })
})
