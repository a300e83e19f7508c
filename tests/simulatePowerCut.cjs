// Load this before anything else. It keeps a copy of a folder as a power cut would leave it: each file with the
// contents, and each folder with the file names, that it had when it was last synced.
const fs = require('node:fs')
const { join, relative } = require('node:path')
const { syncBuiltinESMExports } = require('node:module')

const [folder, syncedFiles] = [process.env.SYNCED_FOLDER, process.env.SYNCED_FILES]

for (const name of ['fsyncSync', 'fdatasyncSync']) {
  const sync = fs[name]
  fs[name] = (file) => {
    sync(file)
    const path = fs.readlinkSync(`/proc/self/fd/${file}`)
    const copy = join(syncedFiles, relative(folder, path))
    if (!fs.statSync(path).isDirectory()) return fs.copyFileSync(path, copy)
    const names = fs.readdirSync(path)
    for (const old of fs.readdirSync(copy))
      if (!names.includes(old)) fs.rmSync(join(copy, old), { recursive: true })
    for (const entry of names) if (!fs.existsSync(join(copy, entry))) fs.writeFileSync(join(copy, entry), '')
  }
}
syncBuiltinESMExports()
