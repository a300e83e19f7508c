import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import lockFolder, { FolderInUse } from './lockFolder'

test('a folder belongs to one program at a time, also after one was ended by force', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  const script = `import lock from ${JSON.stringify(fileURLToPath(new URL('./lockFolder.ts', import.meta.url)))}
    lock(${JSON.stringify(folder)}).then(() => process.kill(process.pid, 'SIGKILL'))`
  expect(() =>
    execFileSync(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script]),
  ).toThrow()

  const release = await lockFolder(folder)
  await expect(lockFolder(folder)).rejects.toThrow(FolderInUse)
  release()
  ;(await lockFolder(folder))()
  rmSync(folder, { recursive: true })
})
