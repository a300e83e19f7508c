import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join, relative } from 'node:path'
import { PassThrough } from 'node:stream'
import startDatabaseServer from './databaseServer.mjs'
import { execute, root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'
import newestNode from './newestNode.mjs'

/** Not where a running application is served from. */
const built = join(root, 'node_modules/.cache/tested-application')
const modules = 'node_modules'
/** Each has a browser or services beside it. */
const workers = Math.ceil(availableParallelism() * 0.75)
/** Files with failed tests that are tried once more; where there are more of them, it isn't for want of time. */
const mostAgain = 5

/** Checks everything; a step that fails doesn't keep the others from running. */
export default async function test() {
  // What one of them lacks shouldn't leave the other half done.
  for (const { reason } of await Promise.allSettled([install(), installBrowser()])) if (reason) throw reason
  mkdirSync(join(root, 'node_modules/.cache'), { recursive: true })

  const steps = []
  const failed = []
  /**
   * Begins a step as soon as `ready` answers what its environment has besides, and which `node` runs it if not this one;
   * answers whether it went well. Where it didn't, it counts whether what `again` names does.
   */
  const check = async (name, args, ready, again) => {
    // What it says waits for its turn.
    const output = new PassThrough({ highWaterMark: 2 ** 30 })
    steps.push({ name, output })
    const { node = process.execPath, ...more } = { ...(await ready) }
    const env = { ...process.env, ...more }
    const run = async (args) => (await execute(node, args, { env, output })) === 0
    let isRight = await run(args)
    const rest = !isRight && again?.()
    if (rest) isRight = await run(rest)
    output.end()
    if (!isRight) failed.push(name)
    return isRight
  }

  // Most people have this one: it makes the data, and answers whole pages.
  const newest = newestNode().catch((error) => {
    // The command, and what npm says first.
    console.error(`\nAll tests run on this version of Node only. ${error.message.split('\n', 2).join(': ')}`)
    // On one's own machine that is no fault of the project's.
    if (process.env.CI) failed.push('the newest Node')
  })

  // Side by side, and the quickest speaks first.
  check('format', [`${modules}/@biomejs/biome/bin/biome`, 'format', '.'])
  check('lint', [`${modules}/@biomejs/biome/bin/biome`, 'lint', '.'])
  check('types', [`${modules}/typescript/bin/tsc`, '-b', 'rules', 'app', 'services', 'tests'])
  const build = check('build', [`${modules}/vite/bin/vite.js`, 'build', '--logLevel=warn', '--outDir', built])
  const page = build.then(async (isBuilt) => ({
    ...(await newest),
    ...(isBuilt && { BUILT_APPLICATION: built }),
  }))
  // All services begin with the same data: two that began at once would each make them.
  const data = check('data', ['tests/serviceProcess.mjs', '{ "port": 0, "folder": null }'], newest)

  const counted = []
  let before
  /** The tests of a project, after those of the one before: side by side they would be late, and fail for that. */
  const checkTests = (name, project, ready) => {
    counted.push(name)
    for (const report of [reportOf(name), reportOf(name, true)]) rmSync(report, { force: true })
    const run = (report, ...more) => [
      ...[`${modules}/vitest/vitest.mjs`, 'run', '--project', project, ...more],
      ...['--reporter=default', '--reporter=json', `--outputFile.json=${report}`],
    ]
    const env = Promise.all([ready, before]).then(([more]) => ({ VITEST_MAX_WORKERS: workers, ...more }))
    // What was only late beside the others is right by itself.
    const again = () => {
      const files = [...new Set(readReport(reportOf(name)).wrong.map(({ file }) => file))]
      const isFew = files.length > 0 && files.length <= mostAgain
      return isFew && run(reportOf(name, true), '--no-file-parallelism', ...files)
    }
    before = check(name, run(reportOf(name)), env, again)
  }
  // A database server's tests are the only ones that needn't wait for the data.
  const shared = 'services on a database server'
  const server = await startDatabaseServer().catch((error) => {
    console.error(`\n${error.message}`)
    // On one's own machine that is no fault of the project's.
    if (process.env.CI) failed.push(shared)
  })
  if (server) checkTests(shared, 'services', { DATABASE_URL: server.address })
  checkTests('rules', 'rules')
  checkTests('services', 'services', data)
  checkTests('modules in the browser', 'app')
  checkTests('whole pages', 'page', page)
  for (const { name, output } of steps) {
    console.log(`\n== ${name}`)
    for await (const text of output) process.stdout.write(text)
  }
  if (server) await server.stop()
  else
    console.log('\nThe services were not tested on a PostgreSQL server because none with PostGIS was found.')

  console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll is well.')
  const counts = counted.map((name) => countTests(name, failed.includes(name)))
  const [passed, wrong] = ['passed', 'failed'].map((kind) =>
    counts.reduce((sum, count) => sum + count[kind], 0),
  )
  console.log(`${passed} passed, ${wrong} failed`)
  process.exitCode = failed.length ? 1 : 0
}

function reportOf(name, isAgain = false) {
  return join(root, `node_modules/.cache/${name.replaceAll(' ', '-')}${isAgain ? '-again' : ''}.json`)
}

/** How many tests passed, by the runner's own record, and what failed: a file that can't run counts as one. */
function readReport(path) {
  try {
    const { numPassedTests: passed, testResults } = JSON.parse(readFileSync(path, 'utf8'))
    const wrong = testResults
      .filter(({ status }) => status === 'failed')
      .flatMap(({ name: file, message, assertionResults }) => {
        const tests = assertionResults.filter((result) => result.status === 'failed')
        return tests.length
          ? tests.map(({ fullName, failureMessages }) => ({ file, said: [fullName, ...failureMessages] }))
          : [{ file, said: [message] }]
      })
    return { passed, wrong }
  } catch (error) {
    console.error(`The test results could not be read: ${error.message}`)
    return { passed: 0, wrong: [] }
  }
}

/** What failed is named once more, where the long output ends. An error outside every test counts as one. */
function countTests(name, hasFailed) {
  const first = readReport(reportOf(name))
  let { passed, wrong } = first
  if (existsSync(reportOf(name, true))) {
    wrong = readReport(reportOf(name, true)).wrong
    passed += Math.max(0, first.wrong.length - wrong.length)
    const left = new Set(wrong.map(({ said }) => said[0]))
    for (const { file, said } of first.wrong)
      if (!left.has(said[0])) console.log(`\nPassed only when run alone: ${relative(root, file)}: ${said[0]}`)
  }
  for (const { file, said } of wrong)
    console.error(`\n${relative(root, file)}: ${said.join('\n').slice(0, 2000)}`)
  return { passed, failed: wrong.length || Number(hasFailed) }
}
