import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import { postgis as all } from '@electric-sql/pglite-postgis'

/** The database compiles all that comes with its extension; what nobody uses here would take 300 MB all the time. */
const unused = /raster|topology|tiger|unpackaged|ANY|contrib/

/**
 * For each function that the database looks up in a library, it lists the names of all, which takes longer than all
 * else: a new database looks up hundreds, and every other one what is used for the first time.
 */
const { keys } = Object
const names = new WeakMap()
Object.keys = (object) => {
  // Each library for the database has that one.
  if (!object?.Pg_magic_func) return keys(object)
  if (!names.has(object)) names.set(object, keys(object))
  return names.get(object)
}

export const postgis = {
  name: 'postgis',
  setup: async (database, options) => {
    const { bundlePath, emscriptenOpts } = await all.setup(database, options)
    const read = ({ pg_extensions }) => {
      pg_extensions.postgis = Promise.resolve(withoutUnused(gunzipSync(readFileSync(bundlePath))))
    }
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...emscriptenOpts.preRun, read] } }
  },
}

/** An archive consists of files, each behind a block that names it and its size. */
function withoutUnused(archive) {
  const block = 512
  const wanted = []
  for (let at = 0; archive[at]; ) {
    const text = (from, to) => archive.toString('latin1', at + from, at + to).split('\0')[0]
    const end = at + block * (1 + Math.ceil(parseInt(text(124, 136), 8) / block))
    if (!unused.test(text(0, 100))) wanted.push(archive.subarray(at, end))
    at = end
  }
  return new Blob([...wanted, Buffer.alloc(2 * block)])
}
