import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'

/**
 * Lets browsers run only the application's own scripts, whatever server it is on. Maps, images, and styles can come
 * from anywhere, because configurations refer to them.
 */
export default function scriptPolicy(): Plugin {
  return {
    name: 'script-policy',
    // In development, only the builder has a policy. The start page has too many inline scripts to list.
    configureServer({ middlewares }) {
      middlewares.use('/builder/', (_, response, next) => {
        const policy = "script-src 'self'; object-src 'none'; base-uri 'self'; frame-ancestors 'self'"
        response.setHeader('Content-Security-Policy', policy)
        next()
      })
    },
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        for (const file of Object.values(bundle))
          if (file.type === 'asset' && file.fileName.endsWith('.html'))
            file.source = withPolicy(String(file.source))
      },
    },
  }
}

/** Adds the policy to a page. Templates stay as they are, because they have no head. */
function withPolicy(source: string): string {
  // Browsers convert Windows line ends before they compute the hash of a script.
  const markup = source.replaceAll('\r\n', '\n')
  const inline = [...markup.matchAll(/<script(?![^>]*\ssrc=)[^>]*>(.*?)<\/script>/gs)]
  const hashes = inline.map(([, text]) => ` 'sha256-${createHash('sha256').update(text!).digest('base64')}'`)
  const policy = `script-src 'self'${hashes.join('')}; worker-src 'self' blob:; object-src 'none'; base-uri 'self'`
  return markup.replace(
    /^ *<meta charset="utf-8">\n/m,
    (line) => line + line.replace(/<.*>/, `<meta http-equiv="Content-Security-Policy" content="${policy}">`),
  )
}
