import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join, relative } from 'node:path'
import { PassThrough } from 'node:stream'
import startDatabaseServer from './databaseServer.mjs'
import { execute, root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'
import installNewestNode from './installNewestNode.mjs'

/** A separate folder, so that the tests don't replace a running application. */
const testedFolder = join(root, 'node_modules/.cache/tested-application')
const modules = 'node_modules'
/** Fewer workers than processors, because each worker has a browser or services, too. */
const maxWorkers = Math.ceil(availableParallelism() * 0.75)
/** How many files with failed tests are run again. If there are more, the tests didn't fail for lack of time. */
const maxReruns = 5

/** Runs all checks. If one fails, the others still run. */
export default async function test() {
  // Wait for both, so that one finishes even if the other fails.
  for (const { reason } of await Promise.allSettled([install(), installBrowser()])) if (reason) throw reason
  mkdirSync(join(root, 'node_modules/.cache'), { recursive: true })

  const steps = []
  const failed = []
  /**
   * Starts a step when `ready` resolves, which can provide environment variables and another `node` to run the step.
   * Returns whether the step succeeded. If it fails, the command that `getRetryArgs` returns is run, and its result
   * counts.
   */
  const check = async (name, args, ready, getRetryArgs) => {
    // Collect the output until it's this step's turn to be shown.
    const output = new PassThrough({ highWaterMark: 2 ** 30 })
    steps.push({ name, output })
    const { node = process.execPath, ...variables } = { ...(await ready) }
    const env = { ...process.env, ...variables }
    const run = async (args) => (await execute(node, args, { env, output })) === 0
    let hasPassed = await run(args)
    const retryArgs = !hasPassed && getRetryArgs?.()
    if (retryArgs) hasPassed = await run(retryArgs)
    output.end()
    if (!hasPassed) failed.push(name)
    return hasPassed
  }

  // Most users have this version of Node, so it prepares the data and serves whole pages in the tests.
  const newestVersion = installNewestNode().catch((error) => {
    // The command, and the first line from npm.
    console.error(`\nAll tests run on this version of Node only. ${error.message.split('\n', 2).join(': ')}`)
    // Fail only in CI. On a developer's own machine, a failed installation isn't the project's fault.
    if (process.env.CI) failed.push('the newest Node')
  })

  // Run these at the same time. Their output is shown in this order, so the quickest comes first.
  check('format', [`${modules}/@biomejs/biome/bin/biome`, 'format', '.'])
  check('lint', [`${modules}/@biomejs/biome/bin/biome`, 'lint', '.'])
  check('types', [`${modules}/typescript/bin/tsc`, '-b', 'rules', 'app', 'services', 'tests'])
  const build = check('build', [
    `${modules}/vite/bin/vite.js`,
    'build',
    '--logLevel=warn',
    '--outDir',
    testedFolder,
  ])
  const pageVariables = build.then(async (isBuilt) => ({
    ...(await newestVersion),
    ...(isBuilt && { BUILT_APPLICATION: testedFolder }),
  }))
  // All services start with the same data. If two started at the same time, each would create it.
  const data = check('data', ['tests/serviceProcess.mjs', '{ "port": 0, "folder": null }'], newestVersion)

  const testedProjects = []
  let previousTests
  /** Runs a project's tests after those of the previous project. At the same time, they would time out and fail. */
  const checkTests = (name, project, ready) => {
    testedProjects.push(name)
    for (const report of [getReportPath(name), getReportPath(name, true)]) rmSync(report, { force: true })
    const getArgs = (report, ...more) => [
      ...[`${modules}/vitest/vitest.mjs`, 'run', '--project', project, ...more],
      ...['--reporter=default', '--reporter=json', `--outputFile.json=${report}`],
    ]
    const env = Promise.all([ready, previousTests]).then(([variables]) => ({
      VITEST_MAX_WORKERS: maxWorkers,
      ...variables,
    }))
    // Tests that failed only because the others slowed them down pass on their own.
    const getRetryArgs = () => {
      const files = [...new Set(readReport(getReportPath(name)).failures.map(({ file }) => file))]
      const isFew = files.length > 0 && files.length <= maxReruns
      return isFew && getArgs(getReportPath(name, true), '--no-file-parallelism', ...files)
    }
    previousTests = check(name, getArgs(getReportPath(name)), env, getRetryArgs)
  }
  // Only the tests on a database server don't need to wait for the data.
  const databaseTests = 'services on a database server'
  const server = await startDatabaseServer().catch((error) => {
    console.error(`\n${error.message}`)
    // Fail only in CI. On a developer's own machine, a broken database server isn't the project's fault.
    if (process.env.CI) failed.push(databaseTests)
  })
  if (server) checkTests(databaseTests, 'services', { DATABASE_URL: server.url })
  checkTests('rules', 'rules')
  checkTests('services', 'services', data)
  checkTests('modules in the browser', 'app')
  checkTests('whole pages', 'page', pageVariables)
  for (const { name, output } of steps) {
    console.log(`\n== ${name}`)
    for await (const text of output) process.stdout.write(text)
  }
  if (server) await server.stop()
  else
    console.log('\nThe services were not tested on a PostgreSQL server because none with PostGIS was found.')

  console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll tests passed.')
  const counts = testedProjects.map((name) => countTests(name, failed.includes(name)))
  const [passed, failedCount] = ['passed', 'failed'].map((kind) =>
    counts.reduce((sum, count) => sum + count[kind], 0),
  )
  console.log(`${passed} passed, ${failedCount} failed`)
  process.exitCode = failed.length ? 1 : 0
}

function getReportPath(name, isRerun = false) {
  return join(root, `node_modules/.cache/${name.replaceAll(' ', '-')}${isRerun ? '-again' : ''}.json`)
}

/** The number of passed tests and the failures in the test runner's report. A file that can't run counts as one. */
function readReport(path) {
  try {
    const { numPassedTests: passed, testResults } = JSON.parse(readFileSync(path, 'utf8'))
    const failures = testResults
      .filter(({ status }) => status === 'failed')
      .flatMap(({ name: file, message, assertionResults }) => {
        const tests = assertionResults.filter((result) => result.status === 'failed')
        return tests.length
          ? tests.map(({ fullName, failureMessages }) => ({ file, messages: [fullName, ...failureMessages] }))
          : [{ file, messages: [message] }]
      })
    return { passed, failures }
  } catch (error) {
    console.error(`The test results could not be read: ${error.message}`)
    return { passed: 0, failures: [] }
  }
}

/** Counts tests, and prints the failures again after the long output. An error outside all tests counts as one. */
function countTests(name, hasFailed) {
  const first = readReport(getReportPath(name))
  let { passed, failures } = first
  if (existsSync(getReportPath(name, true))) {
    failures = readReport(getReportPath(name, true)).failures
    passed += Math.max(0, first.failures.length - failures.length)
    const stillFailing = new Set(failures.map(({ messages }) => messages[0]))
    for (const { file, messages } of first.failures)
      if (!stillFailing.has(messages[0]))
        console.log(`\nPassed only when run alone: ${relative(root, file)}: ${messages[0]}`)
  }
  for (const { file, messages } of failures)
    console.error(`\n${relative(root, file)}: ${messages.join('\n').slice(0, 2000)}`)
  return { passed, failed: failures.length || Number(hasFailed) }
}
