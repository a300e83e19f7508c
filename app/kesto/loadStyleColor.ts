import { readJSON } from 'toolkit/files'
import type { LiveAppConfig, ThemeManifest } from './AppConfig'

const manifests = new Map<string, Promise<ThemeManifest>>()

/** The color of the current style according to the theme's manifest, or `fallback` if it has none. */
export default async function loadStyleColor(
  { theme }: Pick<LiveAppConfig, 'theme'>,
  fallback = '#000000',
): Promise<string> {
  const { name, styles = [] } = theme ?? {}
  if (!name) return fallback
  const current = styles[0] ?? 'default'
  try {
    const manifest = await manifestOf(name)
    return manifest.styles?.find((style) => style.name === current)?.styleColor ?? fallback
  } catch (error) {
    console.warn(error)
    return fallback
  }
}

/** Each manifest is read only once. */
function manifestOf(theme: string): Promise<ThemeManifest> {
  let manifest = manifests.get(theme)
  if (!manifest) {
    manifest = readJSON<ThemeManifest>(`themes/${encodeURIComponent(theme)}/manifest.json`)
    manifests.set(theme, manifest)
    manifest.catch(() => manifests.delete(theme))
  }
  return manifest
}
