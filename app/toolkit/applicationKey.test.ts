import { expect, test, vi } from 'vitest'
import applicationKey from './applicationKey'
import parentWindow from './parentWindow'

vi.mock('./parentWindow')

test.each<[string, Record<string, string>, string]>([
  ['an item of a portal', { id: 'abc', config: 'configs/city.json' }, 'abc'],
  ['a template', { appid: 't1' }, 't1'],
  ['the default configuration', {}, '/town/'],
  ['the default configuration, specified in the URL', { config: './config.json' }, '/town/'],
  ['another configuration', { config: 'configs/city.json' }, '/town/configs/city.json'],
  [
    'another configuration, spelled differently',
    { config: '/town/configs/./city.json' },
    '/town/configs/city.json',
  ],
  [
    'a configuration on another server',
    { config: 'https://example.org/a.json' },
    'https://example.org/a.json',
  ],
])('the browser stores data under the key of %s', (_, parameters, key) => {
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

test.each([
  ['?config=configs%2Fcity.json', '/configs/city.json'],
  ['?appid=abc', 'abc'],
  ['?file=mine.json', 'file mine.json'],
])('inside a builder at %s, the key is that of the application being built', (search, key) => {
  vi.mocked(parentWindow).mockReturnValue({ location: { search } } as Window)
  const { href } = location
  history.replaceState(null, '', '?mode=config')
  try {
    expect(applicationKey({})).toBe(
      key.startsWith('/') ? new URL(key.slice(1), document.baseURI).pathname : key,
    )
  } finally {
    history.replaceState(null, '', href)
  }
})
