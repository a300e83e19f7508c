import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import { postgis as fullPostgis } from '@electric-sql/pglite-postgis'

/** Files of the extension that aren't used here. Compiling them would take 300 MB of memory all the time. */
const unused = /raster|topology|tiger|unpackaged|ANY|contrib/

/**
 * Caches the function names of each library. The database lists them all whenever it looks up a function, which takes
 * longer than anything else: a new database looks up hundreds, and others each function at its first use.
 */
const { keys } = Object
const names = new WeakMap()
Object.keys = (object) => {
  // Only libraries for the database have this function.
  if (!object?.Pg_magic_func) return keys(object)
  if (!names.has(object)) names.set(object, keys(object))
  return names.get(object)
}

export const postgis = {
  name: 'postgis',
  setup: async (database, options) => {
    const { bundlePath, emscriptenOpts } = await fullPostgis.setup(database, options)
    const read = ({ pg_extensions }) => {
      pg_extensions.postgis = Promise.resolve(withoutUnused(gunzipSync(readFileSync(bundlePath))))
    }
    return { emscriptenOpts: { ...emscriptenOpts, preRun: [...emscriptenOpts.preRun, read] } }
  },
}

/** Removes unused files from an archive. Each file follows a block with its name and size. */
function withoutUnused(archive) {
  const blockSize = 512
  const wanted = []
  for (let offset = 0; archive[offset]; ) {
    const readText = (from, to) => archive.toString('latin1', offset + from, offset + to).split('\0')[0]
    const end = offset + blockSize * (1 + Math.ceil(parseInt(readText(124, 136), 8) / blockSize))
    if (!unused.test(readText(0, 100))) wanted.push(archive.subarray(offset, end))
    offset = end
  }
  return new Blob([...wanted, Buffer.alloc(2 * blockSize)])
}
