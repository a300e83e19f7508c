import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('../', import.meta.url))
const importPattern = /(?:\bfrom|\bimport\(?)\s*'([^']+)'/g
/** Each folder may import from those before it. Themes and widgets may also import from their own folder. */
const order = ['libs', 'toolkit', 'corvane', 'kesto', 'themes', 'widgets']

test('folders import only from folders that they may depend on, whatever the form of the path', () => {
  const violations = importsIn('app').filter(([file, path]) => !mayImport(file.split('/'), path.split('/')))
  expect(violations).toEqual([])
})

test('the page and the services share only the rules, which import from neither', () => {
  expect(importsIn('app').filter(([, path]) => path.startsWith('../services/'))).toEqual([])
  expect(importsIn('services').filter(([, path]) => path.startsWith('../app/'))).toEqual([])
  expect(importsIn('rules').filter(([, path]) => !existsSync(`${root}rules/${path}.ts`))).toEqual([])
})

/** Everything that the source files of a folder import, as paths relative to the folder. */
function importsIn(name: string): [file: string, path: string][] {
  const files = readdirSync(root + name, { recursive: true, encoding: 'utf8' }).map((file) =>
    file.replaceAll('\\', '/'),
  )
  const sources = files.filter((file) => /(?<!\.(test|fixture|d))\.ts$/.test(file))
  return sources.flatMap((file) =>
    [...readFileSync(`${root}${name}/${file}`, 'utf8').matchAll(importPattern)].map(
      ([, path]): [string, string] => [file, path!.startsWith('.') ? posix.join(file, '..', path!) : path!],
    ),
  )
}

function mayImport([folder = '', subfolder]: string[], [target = '', part, ...inside]: string[]): boolean {
  // `kesto/utils` is only for widgets from outside. Our own code imports each function from its own module.
  if (target === 'kesto' && part === 'utils' && !inside.length) return false
  if (!order.includes(folder) || !order.includes(target)) return true
  if (!['themes', 'widgets'].includes(target)) return order.indexOf(target) <= order.indexOf(folder)
  return folder === target && (part === subfolder || part === 'shared')
}
