import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import ownFiles from '../build/ownFiles'

test('what people have put into the built application outlasts every build, also one for tests between', () => {
  const root = mkdtempSync(join(tmpdir(), 'own-files-test-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const build = (outDir: string, folder: string) => {
    const plugin = ownFiles(join(root, 'cache/list.json')) as unknown as {
      configResolved(config: object): void
      buildStart(): void
      writeBundle: { handler(): void }
    }
    plugin.configResolved({ root, build: { outDir } })
    plugin.buildStart()
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder)
    writeFileSync(join(folder, 'config.json'), '{}')
    plugin.writeBundle.handler()
  }
  const [lasting, passing] = ['dist', 'other'].map((name) => join(root, name))
  const own = join(lasting!, 'widget.json')
  build('dist', lasting!)
  writeFileSync(own, '{}')
  build(passing!, passing!)
  build('dist', lasting!)
  expect(existsSync(own)).toBe(true)
})
