import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const app = fileURLToPath(new URL('../app/', import.meta.url))
const imported = /(?:\bfrom|\bimport\(?)\s*'([^']+)'/g
/** Each may use what stands before it; themes and widgets also their own folder. */
const order = ['libs', 'toolkit', 'corvane', 'kesto', 'themes', 'widgets']

test('a folder imports only what it may know, whatever way the path takes', () => {
  const files = readdirSync(app, { recursive: true, encoding: 'utf8' }).map((file) =>
    file.replaceAll('\\', '/'),
  )
  const sources = files.filter((file) => /(?<!\.(test|fixture|d))\.ts$/.test(file))
  const wrong = sources.flatMap((file) =>
    [...readFileSync(app + file, 'utf8').matchAll(imported)]
      .map(([, path]) => (path!.startsWith('.') ? posix.join(file, '..', path!) : path!))
      .filter((path) => !mayImport(file.split('/'), path.split('/')))
      .map((path) => `${file}: ${path}`),
  )
  expect(wrong).toEqual([])
})

function mayImport([house = '', room]: string[], [target = '', part, ...inside]: string[]): boolean {
  // The front is for widgets from outside: here each takes the small module that has it.
  if (target === 'kesto' && part === 'utils' && !inside.length) return false
  if (!order.includes(house) || !order.includes(target)) return true
  if (!['themes', 'widgets'].includes(target)) return order.indexOf(target) <= order.indexOf(house)
  return house === target && (part === room || part === 'shared')
}
