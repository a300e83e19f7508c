import { ServerResponse } from 'node:http'
import type { Plugin } from 'vite'

/**
 * Lets the browser keep the modules that tests import. Each file with tests has a page of its own, and would ask again
 * for some hundred modules, only to hear that none has changed.
 */
export default function keptModules(isOn: boolean): Plugin {
  return {
    name: 'kept-modules',
    enforce: 'pre',
    apply: 'serve',
    configureServer({ middlewares }) {
      if (!isOn) return
      middlewares.use(({ url = '' }, response, next) => {
        if (/\.(ts|m?js|css)(\?|$)/.test(url)) {
          const { writeHead } = response
          response.writeHead = (...args: unknown[]) => {
            // The test runner has put a method in the place of this one that leaves the header as it is.
            const { setHeader } = ServerResponse.prototype
            if (response.statusCode === 200) setHeader.call(response, 'Cache-Control', 'max-age=3600')
            return writeHead.apply(response, args as Parameters<typeof writeHead>)
          }
        }
        next()
      })
    },
  }
}
