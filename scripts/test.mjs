import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { executeTool, root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'

const report = join(root, 'node_modules/.cache/tests.json')

const steps = {
  format: ['@biomejs/biome/bin/biome', 'format', '.'],
  lint: ['@biomejs/biome/bin/biome', 'lint', '.'],
  types: ['typescript/bin/tsc', '-b', 'app', 'services', 'tests'],
  build: ['vite/bin/vite.js', 'build', '--logLevel', 'warn'],
  tests: ['vitest/vitest.mjs', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`],
}

/** Checks everything; a step that fails doesn't keep the others from running. */
export default async function test() {
  await install()
  await installBrowser()
  rmSync(report, { force: true })
  mkdirSync(join(root, 'node_modules/.cache'), { recursive: true })

  const failed = []
  for (const [name, [file, ...args]] of Object.entries(steps)) {
    console.log(`\n== ${name}`)
    // Whole pages are tested on what was built a step before.
    const built = failed.includes('build') ? {} : { BUILT_APPLICATION: join(root, 'dist') }
    if ((await executeTool(file, args, { env: { ...process.env, ...built } })) !== 0) failed.push(name)
  }
  console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll is well.')
  console.log(countTests(failed.includes('tests')))
  process.exitCode = failed.length ? 1 : 0
}

/** From the runner's own record. A file that can't run, or an error outside every test, counts as one. */
function countTests(hasFailed) {
  let counts = { passed: 0, failed: 0 }
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'))
    const broken = testResults.filter(
      ({ status, assertionResults }) =>
        status === 'failed' && !assertionResults.some((result) => result.status === 'failed'),
    )
    counts = { passed: numPassedTests, failed: numFailedTests + broken.length }
  } catch (error) {
    console.error(`The tests left no record: ${error.message}`)
  }
  if (hasFailed) counts.failed ||= 1
  return `${counts.passed} passed, ${counts.failed} failed`
}
