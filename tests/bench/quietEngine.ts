import type { Plugin } from 'vite'

const original = "new Error('disposed')"
const replacement = "Object.create(Error.prototype, { message: { value: 'disposed' } })"

/**
 * Removes a cost from both pages that only occurs during measurement. The engine creates an error while it loads. A
 * browser with a debugger attached then parses all of the page's script again to locate it. Visitors' browsers don't,
 * so the application is delivered without this plug-in.
 */
export default function quietEngine(): Plugin {
  return {
    name: 'quiet-engine',
    apply: 'build',
    transform: {
      filter: { id: /\/ol\/DataTile\.js$/ },
      handler: (code) => ({ code: code.replace(original, replacement), map: null }),
    },
  }
}
