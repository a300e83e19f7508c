import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('../', import.meta.url))
const imported = /(?:\bfrom|\bimport\(?)\s*'([^']+)'/g
/** Each folder may import from those before it. Themes and widgets may also import from their own folder. */
const order = ['libs', 'toolkit', 'corvane', 'kesto', 'themes', 'widgets']

test('folders import only from folders that they may depend on, whatever the form of the path', () => {
  const wrong = importsIn('app').filter(([file, path]) => !mayImport(file.split('/'), path.split('/')))
  expect(wrong).toEqual([])
})

test('the page and the services share only the rules, which import from neither', () => {
  expect(importsIn('app').filter(([, path]) => path.startsWith('../services/'))).toEqual([])
  expect(importsIn('services').filter(([, path]) => path.startsWith('../app/'))).toEqual([])
  expect(importsIn('rules').filter(([, path]) => !existsSync(`${root}rules/${path}.ts`))).toEqual([])
})

/** Everything that the source files of a folder import, as paths relative to the folder. */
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
  // `kesto/utils` is only for widgets from outside. Our own code imports each function from its own module.
  if (target === 'kesto' && part === 'utils' && !inside.length) return false
  if (!order.includes(house) || !order.includes(target)) return true
  if (!['themes', 'widgets'].includes(target)) return order.indexOf(target) <= order.indexOf(house)
  return house === target && (part === room || part === 'shared')
}
