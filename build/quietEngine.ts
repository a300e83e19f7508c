import type { Plugin } from 'vite'

const made = "new Error('disposed')"
const same = "Object.create(Error.prototype, { message: { value: 'disposed' } })"

/**
 * The engine makes an error as soon as it is read, for later use. A browser that is watched, by its own tools or
 * a test, then parses all of our script again to tell where: a quarter of the start on a phone.
 */
export default function quietEngine(): Plugin {
  return {
    name: 'quiet-engine',
    apply: 'build',
    transform: {
      filter: { id: /\/ol\/DataTile\.js$/ },
      handler: (code) => ({ code: code.replace(made, same), map: null }),
    },
  }
}
