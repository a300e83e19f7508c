import { execFileSync, spawn } from 'node:child_process'
import { chownSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { execute } from './execute.mjs'
import installPackages from './installPackages.mjs'

/**
 * Starts a PostgreSQL server with PostGIS for the tests. Returns its URL and a function that stops it, or nothing if it
 * isn't installed and can't be. Fails if it is installed but doesn't run.
 */
export default async function startDatabaseServer() {
  if (!findProgramFolder() && !(await installPackages('a database server', 'postgresql-postgis'))) return
  const programFolder = findProgramFolder()
  if (!programFolder)
    throw new Error('PostgreSQL is installed, but its programs or PostGIS could not be found.')
  // Only this user can open the folder, and the server only accepts connections through it.
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  const options = { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'], ...getUser(folder) }
  const dataFolder = join(folder, 'data')
  const run = (name, ...args) => execute(join(programFolder, name), args, options)
  await run('initdb', '-D', dataFolder, '-U', 'tests', '-A', 'trust', '--no-locale', '--no-sync')
  const settings = [
    'listen_addresses=',
    `unix_socket_directories=${folder}`,
    'fsync=off',
    'log_min_messages=panic',
  ]
  const args = ['-D', dataFolder, ...settings.flatMap((setting) => ['-c', setting])]
  const server = spawn(join(programFolder, 'postgres'), args, options)
  const ended = new Promise((resolve) => server.once('close', resolve))
  const stop = async () => {
    server.kill('SIGQUIT')
    await ended
    rmSync(folder, { recursive: true, force: true })
  }
  for (let tries = 0; tries < 100; tries++) {
    if ((await run('pg_isready', '-q', '-h', folder)) === 0)
      return { url: `postgres://tests@localhost/postgres?host=${encodeURIComponent(folder)}`, stop }
    await wait(100)
  }
  await stop()
  throw new Error('The PostgreSQL server did not start.')
}

/** The folder with the server's programs, if PostGIS is installed, too. */
function findProgramFolder() {
  const debian = '/usr/lib/postgresql'
  const versions = existsSync(debian) ? readdirSync(debian).sort((a, b) => b - a) : []
  const folders = [
    ...versions.map((version) => join(debian, version, 'bin')),
    ...process.env.PATH.split(delimiter),
  ]
  return folders.find((folder) => {
    // Some folders only contain links to a few of the programs.
    if (!['postgres', 'pg_config'].every((name) => existsSync(join(folder, name)))) return false
    const shared = execFileSync(join(folder, 'pg_config'), ['--sharedir'], { encoding: 'utf8' }).trim()
    return existsSync(join(shared, 'extension/postgis.control'))
  })
}

/** The server refuses to run as root, but Debian has a user for it. */
function getUser(folder) {
  if (process.getuid?.() !== 0) return {}
  const [uid, gid] = ['-u', '-g'].map((kind) => Number(execFileSync('id', [kind, 'postgres'])))
  chownSync(folder, uid, gid)
  return { uid, gid }
}
