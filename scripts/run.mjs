// The entry point for all commands. Old versions of Node can run it, too, so that it can tell users to update.
import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))
const requiredVersion = engines.node.replace(/[^\d.]/g, '')

if (isOlder(process.versions.node, requiredVersion)) {
  console.error(
    `Node ${requiredVersion} or later is required, but this is Node ${process.versions.node}. Get the latest version at nodejs.org.`,
  )
  process.exitCode = 1
} else {
  endWithNpm()
  import(`./${process.argv[2]}.mjs`)
    .then((command) => command.default(process.argv.slice(3)))
    .catch((error) => {
      // Expected errors have a clear message. Print all others in full, because we have to fix them.
      console.error(error.name === 'UserError' ? error.message : error)
      process.exit(1)
    })
}

/**
 * Ends this program when npm ends. Signals to npm don't get here, because there is a shell in between, so the program
 * would keep running.
 */
function endWithNpm() {
  const { ppid, env } = process
  if (!env.npm_lifecycle_event) return
  const timer = setInterval(() => {
    if (process.ppid === ppid) return
    clearInterval(timer)
    process.kill(process.pid, 'SIGTERM')
  }, 500)
  timer.unref()
}

function isOlder(version, limit) {
  const [a, b] = [version, limit].map((text) => text.split('.').map(Number))
  const i = [0, 1, 2].find((part) => a[part] !== (b[part] || 0))
  return i !== undefined && a[i] < (b[i] || 0)
}
