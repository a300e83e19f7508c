import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'

/**
 * Has browsers run the application's own scripts alone, on whatever server it lies. Maps, pictures and styles may come
 * from anywhere, as configurations say.
 */
export default function scriptPolicy(): Plugin {
  return {
    name: 'script-policy',
    // Under development the start page has more scripts of its own than can be listed.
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

/** Templates are no pages: they have no head. */
function withPolicy(source: string): string {
  // As browsers read it: line ends of Windows would give scripts other hashes.
  const markup = source.replaceAll('\r\n', '\n')
  const inline = [...markup.matchAll(/<script(?![^>]*\ssrc=)[^>]*>(.*?)<\/script>/gs)]
  const hashes = inline.map(([, text]) => ` 'sha256-${createHash('sha256').update(text!).digest('base64')}'`)
  const policy = `script-src 'self'${hashes.join('')}; worker-src 'self' blob:; object-src 'none'; base-uri 'self'`
  return markup.replace(
    /^ *<meta charset="utf-8">\n/m,
    (line) => line + line.replace(/<.*>/, `<meta http-equiv="Content-Security-Policy" content="${policy}">`),
  )
}
