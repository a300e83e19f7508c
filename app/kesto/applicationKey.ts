/**
 * What the browser keeps is kept under this name of the application: several that lie in one folder, each with a
 * configuration of its own, know nothing of each other.
 */
export default function applicationKey({ id, appid, config }: Record<string, unknown> = queryObject): string {
  return String(id || appid || (config && nameOf(String(config))) || globalThis.path)
}

/** However the address spells it; none for the configuration that opens by itself. */
function nameOf(config: string): string {
  const [{ href }, own] = [config, 'config.json'].map((file) => new URL(file, document.baseURI)) as [URL, URL]
  return href === own.href ? '' : href.replace(location.origin, '')
}
