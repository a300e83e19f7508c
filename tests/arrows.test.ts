import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('../', import.meta.url))
const imported = /(?:\bfrom|\bimport\(?)\s*'([^']+)'/g
/** Each may use what stands before it; themes and widgets also their own folder. */
const order = ['libs', 'toolkit', 'corvane', 'kesto', 'themes', 'widgets']

test('a folder imports only what it may know, whatever way the path takes', () => {
  const wrong = importsIn('app').filter(([file, path]) => !mayImport(file.split('/'), path.split('/')))
  expect(wrong).toEqual([])
})

test('page and services share the rules and nothing else, and these know neither', () => {
  expect(importsIn('app').filter(([, path]) => path.startsWith('../services/'))).toEqual([])
  expect(importsIn('services').filter(([, path]) => path.startsWith('../app/'))).toEqual([])
  expect(importsIn('rules').filter(([, path]) => !existsSync(`${root}rules/${path}.ts`))).toEqual([])
})

/** What the sources in a folder import, by paths from there. */
function importsIn(house: string): [file: string, path: string][] {
  const files = readdirSync(root + house, { recursive: true, encoding: 'utf8' }).map((file) =>
    file.replaceAll('\\', '/'),
  )
  const sources = files.filter((file) => /(?<!\.(test|fixture|d))\.ts$/.test(file))
  return sources.flatMap((file) =>
    [...readFileSync(`${root}${house}/${file}`, 'utf8').matchAll(imported)].map(
      ([, path]): [string, string] => [file, path!.startsWith('.') ? posix.join(file, '..', path!) : path!],
    ),
  )
}

function mayImport([house = '', room]: string[], [target = '', part, ...inside]: string[]): boolean {
  // The front is for widgets from outside: here each takes the small module that has it.
  if (target === 'kesto' && part === 'utils' && !inside.length) return false
  if (!order.includes(house) || !order.includes(target)) return true
  if (!['themes', 'widgets'].includes(target)) return order.indexOf(target) <= order.indexOf(house)
  return house === target && (part === room || part === 'shared')
}
