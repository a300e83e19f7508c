import { readQuery } from './locale'
import parentWindow from './parentWindow'

/**
 * What the browser keeps is kept under this name of the application: several that lie in one folder, each with a
 * configuration of its own, know nothing of each other.
 */
export default function applicationKey(
  parameters: Record<string, unknown> = readQuery(location.search),
): string {
  const { id, appid, config } = namedByBuilder() ?? parameters
  return String(id || appid || (config && nameOf(String(config))) || folder())
}

/** The builder frames an application that its own address names, or a file that no address leads to. */
function namedByBuilder(): Record<string, unknown> | null {
  const builder = readQuery(location.search)['mode'] ? parentWindow() : null
  if (!builder) return null
  const { file, ...named } = readQuery(builder.location.search)
  return file ? { id: `file ${file}` } : named
}

/** However the address spells it; none for the configuration that opens by itself. */
function nameOf(config: string): string {
  const [{ href }, own] = [config, 'config.json'].map((file) => new URL(file, document.baseURI)) as [URL, URL]
  return href === own.href ? '' : href.replace(location.origin, '')
}

/** The same for each page of the application. */
function folder(): string {
  return globalThis.path || new URL('.', document.baseURI).pathname
}
