import { readQuery } from './locale'
import parentWindow from './parentWindow'

/**
 * The key under which the browser stores the application's data. Applications in the same folder with different
 * configurations have different keys, so they don't share data.
 */
export default function applicationKey(
  parameters: Record<string, unknown> = readQuery(location.search),
): string {
  const { id, appid, config } = namedByBuilder() ?? parameters
  return String(id || appid || (config && nameOf(String(config))) || folder())
}

/**
 * The application shown in the builder's frame: the one in the builder's URL, or a file from the user's computer, which
 * has no URL.
 */
function namedByBuilder(): Record<string, unknown> | null {
  const builder = readQuery(location.search)['mode'] ? parentWindow() : null
  if (!builder) return null
  const { file, ...named } = readQuery(builder.location.search)
  return file ? { id: `file ${file}` } : named
}

/** The configuration's URL in a uniform spelling, or an empty string for the default configuration. */
function nameOf(config: string): string {
  const [{ href }, own] = [config, 'config.json'].map((file) => new URL(file, document.baseURI)) as [URL, URL]
  return href === own.href ? '' : href.replace(location.origin, '')
}

/** The application's folder, which is the same for all its pages. */
function folder(): string {
  return globalThis.path || new URL('.', document.baseURI).pathname
}
