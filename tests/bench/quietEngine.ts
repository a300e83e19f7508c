import type { Plugin } from 'vite'

const made = "new Error('disposed')"
const same = "Object.create(Error.prototype, { message: { value: 'disposed' } })"

/**
 * Takes out of both measured pages what only measuring costs. The engine makes an error as soon as it is read, for
 * later use, and a browser that is watched then parses all of the page's script again to tell where. Visitors'
 * browsers don't, so the application is delivered without this.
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
