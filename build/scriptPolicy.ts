import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'

/**
 * Has browsers run the application's own scripts alone, on whatever server it lies. Maps, pictures and styles may come
 * from anywhere, as configurations say.
 */
export default function scriptPolicy(): Plugin {
  return {
    name: 'script-policy',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        const page = bundle['index.html']
        if (page?.type !== 'asset') return
        const markup = String(page.source)
        const inline = [...markup.matchAll(/<script(?![^>]*\ssrc=)[^>]*>(.*?)<\/script>/gs)]
        const hashes = inline.map(
          ([, text]) => `'sha256-${createHash('sha256').update(text!).digest('base64')}'`,
        )
        const policy = `script-src 'self' ${hashes.join(' ')}; worker-src 'self' blob:; object-src 'none'; base-uri 'self'`
        page.source = markup.replace(
          '<head>',
          `<head>\n    <meta http-equiv="Content-Security-Policy" content="${policy}">`,
        )
      },
    },
  }
}
