import { ServerResponse } from 'node:http'
import type { Plugin } from 'vite'

/**
 * Lets the browser cache the modules that tests import. Each test file has its own page, which would otherwise check
 * some hundred modules for changes.
 */
export default function cachedModules(isEnabled: boolean): Plugin {
  return {
    name: 'cached-modules',
    enforce: 'pre',
    apply: 'serve',
    configureServer({ middlewares }) {
      if (!isEnabled) return
      middlewares.use(({ url = '' }, response, next) => {
        if (/\.(ts|m?js|css)(\?|$)/.test(url)) {
          const { writeHead } = response
          response.writeHead = (...args: unknown[]) => {
            // The test runner has replaced the response's `setHeader` with a method that doesn't change this header.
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
