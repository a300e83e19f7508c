import { expect, it } from 'vitest'
import changeTexts from './changeTexts'

it('removing a change keeps the others, in any order', () => {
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
