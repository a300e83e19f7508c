import { expect, it } from 'vitest'
import changeTexts from './changeTexts'

it('removing a change keeps the others, in any order', () => {
  const texts = { start: 'Click', end: 'Stop' }
  const first = changeTexts(texts, { start: (text) => `${text} (Ctrl)` })
  const second = changeTexts(texts, { start: () => 'Choose', end: (text) => `${text}!` })
  expect(texts).toEqual({ start: 'Choose', end: 'Stop!' })
  first.remove()
  first.remove()
  expect(texts.start).toBe('Choose')
  second.remove()
  expect(texts).toEqual({ start: 'Click', end: 'Stop' })
})
