import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import { postgis as all } from '@electric-sql/pglite-postgis'

/** The database compiles all that comes with its extension; what nobody uses here would take 300 MB all the time. */
const unused = /raster|topology|tiger|unpackaged|ANY|contrib/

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
