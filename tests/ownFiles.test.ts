import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import ownFiles from '../build/ownFiles'

test('what people have put into the built application outlasts every build, and the page is that of the last', async () => {
  const root = mkdtempSync(join(tmpdir(), 'own-files-test-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const dist = join(root, 'dist')
  const read = (name: string) => readFileSync(join(dist, name), 'utf8')
  const write = (name: string, text: string) => writeFileSync(join(dist, name), text)
  const buildAll = async (code: string, plain: Record<string, string>, outDir = 'dist') => {
    writeFileSync(join(root, 'index.html'), '<head></head><script type="module" src="./main.js"></script>')
    writeFileSync(join(root, 'main.js'), code)
    const emit = {
      name: 'emit',
      generateBundle(this: { emitFile(file: object): void }) {
        for (const [fileName, source] of Object.entries(plain))
          this.emitFile({ type: 'asset', fileName, source })
      },
    }
    await build({
      configFile: false,
      root,
      logLevel: 'silent',
      plugins: [emit, ownFiles()],
      build: { outDir },
    })
  }

  await buildAll('console.log(1)', { 'config.json': 'ours', 'texts.json': 'first', 'gone.json': 'old' })
  mkdirSync(join(dist, 'widgets/Mine'), { recursive: true })
  write('widgets/Mine/Widget.js', 'mine')
  write('config.json', 'mine')
  write('index.html', `${read('index.html')}<!-- mine -->`)
  await buildAll('console.log(0)', {}, join(root, 'passing'))
  for (const code of ['console.log(2)', 'console.log(3)'])
    await buildAll(code, { 'config.json': 'ours, better', 'texts.json': 'second' })

  expect(['widgets/Mine/Widget.js', 'config.json', 'texts.json'].map(read)).toEqual([
    'mine',
    'mine',
    'second',
  ])
  expect(existsSync(join(dist, 'gone.json'))).toBe(false)
  const [script, ...others] = readdirSync(join(dist, 'assets'))
  expect(others).toEqual([])
  expect(read('index.html')).toContain(script)
  expect(read('index.html.before')).toContain('mine')
})
