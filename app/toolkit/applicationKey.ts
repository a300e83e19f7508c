import { readQuery } from './locale'
import parentWindow from './parentWindow'

/**
 * The key under which the browser stores the application's data. Applications in the same folder with different
 * configurations have different keys, so they don't share data.
 */
export default function applicationKey(
  parameters: Record<string, unknown> = readQuery(location.search),
): string {
  const { id, appid, config } = readBuilderParameters() ?? parameters
  return String(id || appid || (config && normalizeConfigUrl(String(config))) || getFolder())
}

/**
 * The application shown in the builder's frame: the one in the builder's URL, or a file from the user's computer, which
 * has no URL.
 */
function readBuilderParameters(): Record<string, unknown> | null {
  const builder = readQuery(location.search)['mode'] ? parentWindow() : null
  if (!builder) return null
  const { file, ...parameters } = readQuery(builder.location.search)
  return file ? { id: `file ${file}` } : parameters
}

/** The configuration's URL in a uniform spelling, or an empty string for the default configuration. */
function normalizeConfigUrl(url: string): string {
  const [{ href }, defaultConfig] = [url, 'config.json'].map((file) => new URL(file, document.baseURI)) as [
    URL,
    URL,
  ]
  return href === defaultConfig.href ? '' : href.replace(location.origin, '')
}

/** The application's folder, which is the same for all its pages. */
function getFolder(): string {
  return globalThis.path || new URL('.', document.baseURI).pathname
}
