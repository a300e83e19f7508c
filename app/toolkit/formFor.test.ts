import { afterEach, expect, test } from 'vitest'
import formFor from './formFor'
import { locale } from './locale'
import mergeTexts from './mergeTexts'

afterEach(() => {
  locale.current = 'en'
})

const english = { found: { one: 'tree', other: 'trees' }, more: 'more' }

test.each([
  ['en', {}, ['trees', 'tree', 'trees', 'trees', 'trees']],
  [
    'ru',
    { found: { one: 'дерево', few: 'дерева', many: 'деревьев', other: 'дерева' } },
    ['деревьев', 'дерево', 'дерева', 'деревьев', 'дерево'],
  ],
  ['ja', { found: '木' }, ['木', '木', '木', '木', '木']],
  // Missing plural forms are never taken from English.
  ['de', { found: { other: 'Bäume' } }, ['Bäume', 'Bäume', 'Bäume', 'Bäume', 'Bäume']],
])('a text has the right plural form for each number: %s', (language, translated, expected) => {
  locale.current = language
  const texts = mergeTexts(english, translated as never) as typeof english
  expect([0, 1, 2, 5, 21].map((count) => formFor(count, texts.found))).toEqual(expected)
  expect(texts.more).toBe('more')
})
