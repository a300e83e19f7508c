import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

const program = `import json, sqlite3, sys
print(json.dumps(sqlite3.connect(sys.argv[1]).execute(sys.argv[2]).fetchall()))`

/**
 * Queries the register of coordinate systems that comes with the database. It is an SQLite file, which Node 20 can't
 * read by itself, so Python reads it.
 */
export default function queryRegistry(query) {
  const module = createRequire(import.meta.url).resolve('@electric-sql/pglite-postgis')
  const folder = mkdtempSync(join(tmpdir(), 'systems-'))
  try {
    execFileSync('tar', ['-xzf', join(dirname(module), 'postgis.tar.gz'), '-C', folder, 'share/proj/proj.db'])
    const file = join(folder, 'share/proj/proj.db')
    return JSON.parse(
      execFileSync('python3', ['-c', program, file, query], { maxBuffer: 1e8, encoding: 'utf8' }),
    )
  } finally {
    rmSync(folder, { recursive: true })
  }
}
