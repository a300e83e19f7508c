// The way into every command. It is written so that an old Node can read it, too, and say what is wrong.
import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))
const needed = engines.node.replace(/[^\d.]/g, '')

if (isOlder(process.versions.node, needed)) {
  console.error(
    `This needs Node ${needed} or later, and this is Node ${process.versions.node}. See nodejs.org.`,
  )
  process.exitCode = 1
} else {
  import(`./${process.argv[2]}.mjs`)
    .then((command) => command.default(process.argv.slice(3)))
    .catch((error) => {
      // What was foreseen says it in a sentence; anything else is ours to mend and comes whole.
      console.error(error.name === 'Trouble' ? error.message : error)
      process.exit(1)
    })
}

function isOlder(version, limit) {
  const [a, b] = [version, limit].map((text) => text.split('.').map(Number))
  const i = [0, 1, 2].find((place) => a[place] !== (b[place] || 0))
  return i !== undefined && a[i] < (b[i] || 0)
}
