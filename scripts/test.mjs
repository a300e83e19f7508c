import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join, relative } from 'node:path'
import { PassThrough } from 'node:stream'
import startDatabaseServer from './databaseServer.mjs'
import { execute, root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'

/** Not where a running application is served from. */
const built = join(root, 'node_modules/.cache/tested-application')
const modules = 'node_modules'
/** Each has a browser or services beside it. */
const workers = Math.ceil(availableParallelism() * 0.75)

/** Checks everything; a step that fails doesn't keep the others from running. */
export default async function test() {
  // What one of them lacks shouldn't leave the other half done.
  for (const { reason } of await Promise.allSettled([install(), installBrowser()])) if (reason) throw reason
  mkdirSync(join(root, 'node_modules/.cache'), { recursive: true })

  const steps = []
  const failed = []
  /** Begins a step as soon as `ready` answers what its environment has besides; answers whether it went well. */
  const check = async (name, [file, ...args], ready) => {
    // What it says waits for its turn.
    const output = new PassThrough({ highWaterMark: 2 ** 30 })
    steps.push({ name, output })
    const env = { ...process.env, ...(await ready) }
    const isRight = (await execute(process.execPath, [file, ...args], { env, output })) === 0
    output.end()
    if (!isRight) failed.push(name)
    return isRight
  }

  // Side by side, and the quickest speaks first.
  check('format', [`${modules}/@biomejs/biome/bin/biome`, 'format', '.'])
  check('lint', [`${modules}/@biomejs/biome/bin/biome`, 'lint', '.'])
  check('types', [`${modules}/typescript/bin/tsc`, '-b', 'rules', 'app', 'services', 'tests'])
  const build = check('build', [`${modules}/vite/bin/vite.js`, 'build', '--logLevel=warn', '--outDir', built])
  const page = build.then((isBuilt) => isBuilt && { BUILT_APPLICATION: built })
  // All services begin with the same data: two that began at once would each make them.
  const data = check('data', ['tests/serviceProcess.mjs', '{ "port": 0, "folder": null }'])

  const counted = []
  let before
  /** The tests of a project, after those of the one before: side by side they would be late, and fail for that. */
  const checkTests = (name, project, ready) => {
    counted.push(name)
    rmSync(reportOf(name), { force: true })
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${reportOf(name)}`]
    const env = Promise.all([ready, before]).then(([more]) => ({ VITEST_MAX_WORKERS: workers, ...more }))
    before = check(name, [`${modules}/vitest/vitest.mjs`, 'run', '--project', project, ...reporters], env)
  }
  // A database server's tests are the only ones that needn't wait for the data.
  const again = 'services on a database server'
  const server = await startDatabaseServer().catch((error) => {
    console.error(`\n${error.message}`)
    // On one's own machine that is no fault of the project's.
    if (process.env.CI) failed.push(again)
  })
  if (server) checkTests(again, 'services', { DATABASE_URL: server.address })
  checkTests('rules', 'rules')
  checkTests('services', 'services', data)
  checkTests('modules in the browser', 'app')
  checkTests('whole pages', 'page', page)
  for (const { name, output } of steps) {
    console.log(`\n== ${name}`)
    for await (const text of output) process.stdout.write(text)
  }
  if (server) await server.stop()
  else console.log('\nThere is no PostgreSQL server with PostGIS to test the services on as well.')

  console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll is well.')
  const counts = counted.map((name) => countTests(name, failed.includes(name)))
  const [passed, wrong] = ['passed', 'failed'].map((kind) =>
    counts.reduce((sum, count) => sum + count[kind], 0),
  )
  console.log(`${passed} passed, ${wrong} failed`)
  process.exitCode = failed.length ? 1 : 0
}

function reportOf(name) {
  return join(root, `node_modules/.cache/${name.replaceAll(' ', '-')}.json`)
}

/**
 * From the runner's own record; what failed is named once more, where the long output ends.
 * A file that can't run, or an error outside every test, counts as one.
 */
function countTests(name, hasFailed) {
  let counts = { passed: 0, failed: 0 }
  try {
    const { numPassedTests, testResults } = JSON.parse(readFileSync(reportOf(name), 'utf8'))
    const wrong = testResults
      .filter(({ status }) => status === 'failed')
      .flatMap(({ name: file, message, assertionResults }) => {
        const tests = assertionResults.filter((result) => result.status === 'failed')
        return tests.length
          ? tests.map(({ fullName, failureMessages }) => [file, fullName, ...failureMessages])
          : [[file, message]]
      })
    for (const [file, ...said] of wrong)
      console.error(`\n${relative(root, file)}: ${said.join('\n').slice(0, 2000)}`)
    counts = { passed: numPassedTests, failed: wrong.length }
  } catch (error) {
    console.error(`The tests left no record: ${error.message}`)
  }
  if (hasFailed) counts.failed ||= 1
  return counts
}
