import { expect, test } from 'vitest'
import applicationKey from './applicationKey'

test.each<[string, Record<string, string>, string]>([
  ['an item of a portal', { id: 'abc', config: 'configs/city.json' }, 'abc'],
  ['a template', { appid: 't1' }, 't1'],
  ['the configuration that opens by itself', {}, '/town/'],
  ['the same, named in the address', { config: './config.json' }, '/town/'],
  ['another one', { config: 'configs/city.json' }, '/town/configs/city.json'],
  ['the same, spelt otherwise', { config: '/town/configs/./city.json' }, '/town/configs/city.json'],
  ['one on another server', { config: 'https://example.org/a.json' }, 'https://example.org/a.json'],
])('what the browser keeps belongs to %s', (_, parameters, key) => {
  const base = document.createElement('base')
  base.href = '/town/'
  document.head.prepend(base)
  const { path } = globalThis
  globalThis.path = '/town/'
  try {
    expect(applicationKey(parameters)).toBe(key)
  } finally {
    globalThis.path = path
    base.remove()
  }
})
