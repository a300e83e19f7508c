import decode from 'toolkit/decode'
import { readJSON } from 'toolkit/files'
import { locale, type Texts } from 'toolkit/i18n'
import { isAppFile } from 'toolkit/registry'
import withTimeout from 'toolkit/withTimeout'
import type { Manifest, WidgetElement } from './AppConfig'
import { loadModule, loadTemplate, loadTexts } from './modules'
import reportMissing from './reportMissing'
import type BaseVersionManager from './shared/BaseVersionManager'
import {
  addI18NLabel,
  addManifest2WidgetJson,
  addManifestProperies,
  processManifestLabel,
  processUrlInAppConfig,
} from './utils/manifest'
import { loadStyleLink } from './utils/styles'
import { reCreateObject } from './utils/values'

type Config = Record<string, unknown>

/** Milliseconds to wait for a widget's own manifest before using the one that is already loaded. */
const timeout = 2000

export interface WidgetResources {
  config?: Config
  i18n?: Texts
  template?: string
  style?: unknown
  defaults?: object
}

/**
 * The files in a widget's folder. `flag` and `member` are the element's properties for whether a file exists and where.
 */
const kinds = {
  config: { file: 'config.json', flag: 'hasConfig', member: 'configFile', load: readJSON },
  style: { file: 'css/style.css', flag: 'hasStyle', member: 'styleFile', load: loadStyle },
  i18n: { file: 'nls/strings', flag: 'hasLocale', member: 'i18nFile', load: loadTexts },
  template: { file: 'Widget.html', flag: 'hasUIFile', member: 'templateFile', load: loadTemplate },
  settingTemplate: {
    file: 'setting/Setting.html',
    flag: 'hasSettingUIFile',
    member: 'settingTemplateFile',
    load: loadTemplate,
  },
  settingI18n: {
    file: 'setting/nls/strings',
    flag: 'hasSettingLocale',
    member: 'settingI18nFile',
    load: loadTexts,
  },
  settingStyle: {
    file: 'setting/css/style.css',
    flag: 'hasSettingStyle',
    member: 'settingStyleFile',
    load: loadStyle,
  },
} as const

/** Reads the folder's manifest, and adds its properties to the element. */
export async function loadWidgetManifest(element: WidgetElement): Promise<WidgetElement> {
  return element.manifest ? element : applyManifest(element, await readManifest(element))
}

/** Reads the folder's own manifest again, because someone may have edited it since the build merged all manifests. */
export async function refreshWidgetManifest(element: WidgetElement): Promise<WidgetElement> {
  if (!element.manifest) return loadWidgetManifest(element)
  const latest = await withTimeout(timeout, readManifest(element)).catch(() => undefined)
  return latest ? applyManifest(element, latest) : element
}

/** Completes a manifest, and adds its properties to the element. */
export async function applyManifest(element: WidgetElement, original: Manifest): Promise<WidgetElement> {
  const manifest = structuredClone(original)
  manifest.amdFolder = element.amdFolder
  manifest.url = element.folderUrl
  manifest.category = 'widget'
  if (!element.label) {
    await addI18NLabel(manifest).catch((error) =>
      console.error(`The texts of ${element.uri} can't be read.`, error),
    )
  }
  addManifestProperies(manifest)
  processManifestLabel(manifest, locale.current)
  addManifest2WidgetJson(element, manifest)
  return element
}

const manifests = new Map<string, Promise<Manifest>>()

/** Each manifest is read only once, even if several elements use the widget. */
async function readManifest({ uri = '', folderUrl = '' }: WidgetElement): Promise<Manifest> {
  if (!isAppFile(uri)) throw new Error(`There is no module "${uri}" in this application.`)
  let manifest = manifests.get(folderUrl)
  if (!manifest) {
    manifest = readJSON<Manifest>(`${folderUrl}manifest.json`).then((parsed) => {
      // Some servers respond with an error record.
      if (!parsed?.name) throw new Error(`${folderUrl}manifest.json isn't a manifest.`)
      return parsed
    })
    manifests.set(folderUrl, manifest)
    manifest.catch(() => manifests.delete(folderUrl))
  }
  return manifest
}

/** Loads everything that a widget needs besides its class. Rejects with the first error. */
export async function loadWidgetResources(original: WidgetElement): Promise<WidgetResources> {
  const element = { ...original }
  const stored = tryLoadWidgetConfig(element)
  const [config, i18n, style, template] = await Promise.all([
    // For the folder's own file, `tryLoadResource` already reports failures.
    element.config === undefined ? stored : reportFailure(element, stored),
    tryLoadResource(element, 'i18n') as Promise<Texts | undefined>,
    tryLoadResource(element, 'style'),
    tryLoadResource(element, 'template') as Promise<string | undefined>,
  ])
  return { config, i18n, style, template }
}

/**
 * The current default settings, for a class that uses them. `builtDefaults` is what the folder's `config.json`
 * contained when the class was built, and the file may have changed since then.
 */
export async function loadDefaults(
  { folderUrl }: WidgetElement,
  builtDefaults?: object,
): Promise<object | undefined> {
  const current =
    builtDefaults && readJSON<object>(`${folderUrl}config.json`).catch((error) => console.error(error))
  return builtDefaults && { ...builtDefaults, ...(await current) }
}

export async function loadWidgetSettingPageResources(
  original: WidgetElement,
): Promise<{ i18n: Texts; template?: string; style?: unknown }> {
  const element = { ...original }
  const [i18n, template, style] = await Promise.all([
    tryLoadResource(element, 'settingI18n') as Promise<Texts | undefined>,
    tryLoadResource(element, 'settingTemplate') as Promise<string | undefined>,
    tryLoadResource(element, 'settingStyle'),
  ])
  return { i18n: i18n ?? {}, template, style }
}

async function tryLoadResource(element: WidgetElement, kind: keyof typeof kinds): Promise<unknown> {
  const { file, flag, member, load } = kinds[kind]
  const path = `${element.amdFolder}${file}`
  ;(element as unknown as Record<string, string>)[member] = path
  return element[flag] ? reportFailure(element, load(path)) : undefined
}

async function reportFailure<T>(element: WidgetElement, resource: Promise<T>): Promise<T> {
  try {
    return await resource
  } catch (error) {
    reportMissing(`load widget resouce error: ${element.uri}`, element)
    throw error
  }
}

/**
 * Loads an element's configuration in the form that the widget's code expects. The element gets the upgraded
 * configuration and its new version, or neither.
 */
export async function tryLoadWidgetConfig(element: WidgetElement): Promise<Config | undefined> {
  return upgradeWidgetConfig(element, await loadStoredConfig(element))
}

async function loadStoredConfig(element: WidgetElement): Promise<Config | undefined> {
  if (typeof element.config === 'object') return element.config
  if (typeof element.config !== 'string')
    return tryLoadResource(element, 'config') as Promise<Config | undefined>
  const url = processUrlInAppConfig(element.config)
  return readJSON(url.replace(/[^/]+$/, (file) => encodeURIComponent(decode(file))))
}

async function upgradeWidgetConfig(
  element: WidgetElement,
  config: Config | undefined,
): Promise<Config | undefined> {
  const version = element.manifest?.version
  // Without a manifest, it is unknown which form the widget expects.
  if (!version || element.version === version) return config
  // The folder's own configuration always has the form that its code expects.
  if (!element.hasVersionManager || !config || element.config === undefined) {
    element.version = version
    return config
  }
  const VersionManager = (await loadModule(
    `${element.amdFolder}VersionManager`,
  )) as new () => BaseVersionManager
  const manager = new VersionManager()
  const storedVersion = element.version || manager.versionOf(config)
  if (manager.getVersionIndex(storedVersion) > manager.getVersionIndex(version)) {
    throw new Error(`Bad widget version number, ${element.name},${element.version}`)
  }
  try {
    // Upgrade a copy, because a version manager that fails must not damage the stored configuration.
    const upgraded = manager.upgrade(reCreateObject(config), storedVersion, version)
    element.version = version
    if (typeof element.config === 'object') element.config = upgraded
    return upgraded
  } catch (error) {
    console.error(`Read widget [${element.name}] old config error,${(error as Error).stack}`)
    return config
  }
}

const styles = new Map<string, Promise<unknown>>()

/**
 * Loads a style sheet once for all instances. Inserting it again would leave the others without styles for a moment.
 */
function loadStyle(path: string): Promise<unknown> {
  let style = styles.get(path)
  if (!style) {
    style = loadStyleLink(`style-${path.replace(/[^\w-]+/g, '-')}`, path)
    styles.set(path, style)
    style.catch(() => styles.delete(path))
  }
  return style
}
