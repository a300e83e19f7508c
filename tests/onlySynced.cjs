// Loaded before anything else, it keeps beside a folder what a power cut would leave of it: files as they were when they
// were last synced, and the names that a synced folder had.
const fs = require('node:fs')
const { join, relative } = require('node:path')
const { syncBuiltinESMExports } = require('node:module')

const [folder, left] = [process.env.SYNCED_FOLDER, process.env.SYNCED_FILES]

for (const name of ['fsyncSync', 'fdatasyncSync']) {
  const sync = fs[name]
  fs[name] = (file) => {
    sync(file)
    const path = fs.readlinkSync(`/proc/self/fd/${file}`)
    const place = join(left, relative(folder, path))
    if (!fs.statSync(path).isDirectory()) return fs.copyFileSync(path, place)
    const names = fs.readdirSync(path)
    for (const old of fs.readdirSync(place))
      if (!names.includes(old)) fs.rmSync(join(place, old), { recursive: true })
    for (const entry of names)
      if (!fs.existsSync(join(place, entry))) fs.writeFileSync(join(place, entry), '')
  }
}
syncBuiltinESMExports()
