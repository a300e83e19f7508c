import { readQuery } from './locale'

/**
 * What the browser keeps is kept under this name of the application: several that lie in one folder, each with a
 * configuration of its own, know nothing of each other.
 */
export default function applicationKey(
  parameters: Record<string, unknown> = readQuery(location.search),
): string {
  const { id, appid, config } = parameters
  return String(id || appid || (config && nameOf(String(config))) || folder())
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
