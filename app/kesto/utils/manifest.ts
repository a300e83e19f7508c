import { locale, type Texts, translatedName } from 'toolkit/i18n'
import type { I18nLabels, Manifest, ThemeManifest, WidgetElement } from '../AppConfig'
import { loadTexts } from '../modules'
import shared from '../shared/utils'

/** The URL of an application file, from its path relative to the start page. */
export function toUrl(path: string): string {
  return new URL(path, document.baseURI).href
}

/** Derives a widget's folder, name, and icon from its URI. */
export function processWidgetSetting(element: WidgetElement): void {
  if (!element.uri) return
  element.amdFolder = shared.getAmdFolderFromUri(element.uri)
  element.folderUrl = toUrl(element.amdFolder)
  element.name ??= shared.getWidgetNameFromUri(element.uri)
  element.icon ??= `${element.amdFolder}images/icon.png`
}

/** Completes a manifest: its icon, the types of map that it supports, and the flags that it doesn't set. */
export function addManifestProperies(manifest: Manifest): void {
  manifest.icon = `${manifest.url ?? manifest.amdFolder ?? ''}images/icon.png`
  if (manifest.category === 'theme') return
  const { '2D': is2D, '3D': is3D } = manifest
  if (is2D !== undefined) manifest.support2D = is2D
  if (is3D !== undefined) manifest.support3D = is3D
  if (is2D === undefined && is3D === undefined) manifest.support2D = true
  delete manifest['2D']
  delete manifest['3D']
  shared.processWidgetProperties(manifest)
}

/** Sets the labels for a locale. */
export function processManifestLabel(manifest: Manifest, forLocale = locale.current): void {
  const labels = manifest.i18nLabels
  const language = forLocale.split('-')[0]!
  manifest.label =
    labels?.[forLocale] ??
    labels?.[language] ??
    (forLocale === locale.current ? translatedName(manifest.amdFolder ?? '') : undefined) ??
    labels?.['defaultLabel'] ??
    manifest.label ??
    manifest.name
  const theme = manifest as ThemeManifest
  for (const kind of ['layout', 'style'] as const) {
    for (const entry of theme[`${kind}s`] ?? []) {
      const entryLabels = theme[`i18nLabels_${kind}_${entry.name}`] as I18nLabels | undefined
      entry.label = entryLabels?.[forLocale] ?? entryLabels?.['defaultLabel'] ?? entry.label ?? entry.name
    }
  }
}

/** Reads the labels from the texts in the manifest's folder, in the page's locale. */
export async function addI18NLabel<T extends Manifest>(manifest: T): Promise<T> {
  if (manifest.i18nLabels) return manifest
  const labels: I18nLabels = {}
  manifest.i18nLabels = labels
  if (manifest.properties?.hasLocale === false) return manifest
  const texts = await loadTexts(`${manifest.amdFolder}nls/strings`)
  const getText = (key: string) => texts[key] as string | undefined
  const isWidget = manifest.category === 'widget'
  labels[locale.current] = getText(isWidget ? '_widgetLabel' : '_themeLabel')
  if (isWidget) return manifest
  const theme = manifest as Manifest as ThemeManifest
  for (const kind of ['layout', 'style'] as const) {
    for (const { name } of theme[`${kind}s`] ?? []) {
      theme[`i18nLabels_${kind}_${name}`] = { [locale.current]: getText(`_${kind}_${name}`) }
    }
  }
  return manifest
}

/** Whether the application shows a widget without its panel, although it was made for one. */
export function lacksPanel({ inPanel, manifest }: Partial<WidgetElement>): boolean {
  return inPanel === false && manifest?.properties?.inPanel !== false
}

/** Copies a manifest's properties to its element, which keeps its own label, and may do without a panel. */
export function addManifest2WidgetJson(element: WidgetElement, manifest: Manifest): void {
  const isWithoutPanel = lacksPanel(element)
  element.manifest = manifest
  element.name = manifest.name
  element.label ??= manifest.label
  for (const flag of shared.widgetProperties) element[flag] = manifest.properties?.[flag]
  if (isWithoutPanel) element.inPanel = false
}

/** Replaces placeholders such as `${nls.key}` with texts from a bundle, in a copy of the configuration. */
export function replacePlaceHolder<T>(config: T, bundle: Texts): T {
  if (typeof config === 'string') {
    return config.replace(/\$\{\s*(?:nls\.)?([\w.$-]+)\s*\}/g, (placeholder, path: string) => {
      let text: unknown = bundle
      for (const key of path.split('.')) text = (text as Texts | undefined)?.[key]
      // Leave other placeholders, such as field names.
      return typeof text === 'string' ? text : placeholder
    }) as T
  }
  if (Array.isArray(config)) return config.map((entry) => replacePlaceHolder(entry, bundle)) as T
  if (typeof config !== 'object' || config === null) return config
  return Object.fromEntries(
    Object.entries(config).map(([key, value]) => [key, replacePlaceHolder(value, bundle)]),
  ) as T
}

/** Resolves the URL of a configuration file, which may be relative to the application. */
export function processUrlInAppConfig(path: string): string {
  return toUrl(path)
}

/** Resolves the URL of a file in a widget's configuration, which may be relative to the widget's folder. */
export function processUrlInWidgetConfig(url: string, folderUrl: string): string {
  return url && new URL(url, toUrl(folderUrl)).href
}
