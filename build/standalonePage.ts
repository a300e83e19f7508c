import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { build, type Plugin, type Rolldown } from 'vite'
import { licensesFileName } from './licenses.ts'

/** Builds a page as a single file with a classic script, because browsers don't load modules from a local folder. */
export default function standalonePage(app: string, page: string): Plugin {
  return {
    name: 'standalone-page',
    apply: 'build',
    async generateBundle() {
      const markup = readFileSync(app + page, 'utf8')
      const [tag, entry] = /<script type="module" src="\.\/(.+?)"><\/script>/.exec(markup)!
      // In this format, the script contains the styles.
      const { output } = (await build({
        configFile: false,
        root: app,
        publicDir: false,
        logLevel: 'warn',
        build: {
          write: false,
          target: 'es2022',
          assetsInlineLimit: Number.POSITIVE_INFINITY,
          license: { fileName: licensesFileName },
          rolldownOptions: {
            input: join(dirname(app + page), entry!),
            output: { format: 'iife' },
            checks: { pluginTimings: false },
          },
        },
      })) as Rolldown.RolldownOutput
      const script = output[0].code
      const notices = output.find((file) => file.fileName === licensesFileName) as Rolldown.OutputAsset
      const html = markup
        .replace('>', '>\n<!-- The licenses of the libraries in this page are at its end. -->')
        .replace(tag, () => `<script>${script.replaceAll('</script', '<\\/script')}</script>`)
      // Include the licenses, because someone who gets the page by email has no other files.
      this.emitFile({ type: 'asset', fileName: page, source: `${html}<!--\n${notices.source}-->\n` })
    },
  }
}
