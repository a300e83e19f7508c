import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import lockFolder, { FolderInUse } from './lockFolder'

/** Windows has no sockets in folders, and can't pause programs. */
const onUnix = test.skipIf(process.platform === 'win32')

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** The arguments for a program that locks the folder and then does something. */
function lockingArgs(folder: string, action: string): string[] {
  const module = new URL('./lockFolder.ts', import.meta.url).href
  const script = `import lock from ${JSON.stringify(module)}\nlock(${JSON.stringify(folder)}).then(() => ${action})`
  return ['--import', 'tsx', '--input-type=module', '-e', script]
}

test('only one program can use a folder at a time, and a killed program releases it', async () => {
  const folder = join(newFolder(), 'deep'.repeat(30), 'data')
  mkdirSync(folder, { recursive: true })
  const killedArgs = lockingArgs(folder, "process.kill(process.pid, 'SIGKILL')")
  expect(() => execFileSync(process.execPath, killedArgs)).toThrow()

  const release = await lockFolder(folder)
  await expect(lockFolder(folder)).rejects.toThrow(FolderInUse)
  release()
  ;(await lockFolder(folder))()
})

onUnix(
  'a paused program keeps its folder locked, even from programs with another temporary folder',
  async () => {
    const folder = newFolder()
    const args = lockingArgs(folder, "process.stdout.write('held') && setInterval(() => {}, 1000)")
    const program = spawn(process.execPath, args, { env: { ...process.env, TMPDIR: newFolder() } })
    await once(program.stdout, 'data')
    program.kill('SIGSTOP')
    await expect(lockFolder(folder)).rejects.toThrow(FolderInUse)
    program.kill('SIGKILL')
    await once(program, 'exit')
    ;(await lockFolder(folder))()
  },
)

test("deleting the folder doesn't release it while its program is running", async () => {
  const folder = join(newFolder(), 'data')
  const release = await lockFolder(folder)
  rmSync(folder, { recursive: true, force: true })
  await expect(lockFolder(folder)).rejects.toThrow(FolderInUse)
  release()
  ;(await lockFolder(folder))()
})

onUnix('a copy of a locked folder isn’t locked, even if copying leaves other files in it', async () => {
  const [folder, copy] = [newFolder(), join(newFolder(), 'copy')]
  const release = await lockFolder(folder)
  execFileSync('cp', ['-r', folder, copy])
  mkdirSync(join(copy, 'in-use', '.snapshot'))
  const releaseCopy = await lockFolder(copy)
  await expect(lockFolder(copy)).rejects.toThrow(FolderInUse)
  release()
  releaseCopy()
})

test('if several programs try to lock a folder at once, exactly one succeeds', async () => {
  const folder = newFolder()
  for (let round = 0; round < 5; round++) {
    const results = await Promise.allSettled(Array.from({ length: 6 }, () => lockFolder(folder)))
    const releases = results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []))
    expect(releases).toHaveLength(1)
    releases[0]!()
  }
})
