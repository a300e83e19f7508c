import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join, relative } from 'node:path'
import startDatabaseServer from './databaseServer.mjs'
import { executeTool, root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'

/** Not where a running application is served from. */
const built = join(root, 'node_modules/.cache/tested-application')

const steps = {
  format: ['@biomejs/biome/bin/biome', 'format', '.'],
  lint: ['@biomejs/biome/bin/biome', 'lint', '.'],
  types: ['typescript/bin/tsc', '-b', 'app', 'services', 'tests'],
  build: ['vite/bin/vite.js', 'build', '--logLevel', 'warn', '--outDir', built],
  tests: testsFor('tests'),
}

/** Checks everything; a step that fails doesn't keep the others from running. */
export default async function test() {
  await install()
  await installBrowser()
  mkdirSync(join(root, 'node_modules/.cache'), { recursive: true })

  const failed = []
  const check = async (name, [file, ...args], env) => {
    console.log(`\n== ${name}`)
    rmSync(reportOf(name), { force: true })
    if ((await executeTool(file, args, { env: { ...process.env, ...env } })) !== 0) failed.push(name)
  }
  for (const [name, command] of Object.entries(steps)) {
    // Whole pages are tested on what was built a step before.
    await check(name, command, failed.includes('build') ? {} : { BUILT_APPLICATION: built })
  }
  const counted = ['tests']
  const name = 'services on a database server'
  const server = await startDatabaseServer().catch((error) => {
    console.error(`\n${error.message}`)
    // On one's own machine that is no fault of the project's.
    if (process.env.CI) failed.push(name)
  })
  if (server) {
    await check(name, testsFor(name, '--project', 'services'), { DATABASE_URL: server.address })
    await server.stop()
    counted.push(name)
  } else console.log('\nThere is no PostgreSQL server with PostGIS to test the services on as well.')

  console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll is well.')
  const counts = counted.map((name) => countTests(name, failed.includes(name)))
  const [passed, wrong] = ['passed', 'failed'].map((kind) =>
    counts.reduce((sum, count) => sum + count[kind], 0),
  )
  console.log(`${passed} passed, ${wrong} failed`)
  process.exitCode = failed.length ? 1 : 0
}

function testsFor(name, ...which) {
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${reportOf(name)}`]
  return ['vitest/vitest.mjs', 'run', ...reporters, ...which]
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
