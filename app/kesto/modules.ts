import appUrl from 'toolkit/appUrl'
import { readText } from 'toolkit/files'
import { loadBundle, type Texts } from 'toolkit/i18n'
import registry, { withLoadTimeout } from 'toolkit/registry'
import { addClasses } from './moduleIds'

// These patterns have to be literals, because the build reads them.
addClasses(
  import.meta.glob([
    '../widgets/**/{Widget,VersionManager}.{ts,js}',
    '../themes/*/{main,VersionManager}.{ts,js}',
    '../themes/*/panels/*/Panel.{ts,js}',
    '../themes/*/widgets/*/{Widget,VersionManager}.{ts,js}',
  ]),
)
const templates = import.meta.glob<string>(
  ['../widgets/**/*.html', '../themes/*/widgets/**/*.html', '../themes/*/panels/**/*.html', '!**/setting/**'],
  { query: '?raw', import: 'default' },
)
const styles = import.meta.glob<string>(
  ['../widgets/**/*.css', '../themes/*/widgets/**/*.css', '!**/setting/**'],
  { query: '?raw', import: 'default' },
)

registry.add({
  'kesto/OnScreenWidgetPanel': () => import('./OnScreenWidgetPanel'),
})

/** Settings pages have a separate list, so that users who only view a map don't have to wait for it. */
async function getBundledFiles(
  path: string,
): Promise<{ templates: typeof templates; styles: typeof styles }> {
  return path.includes('/setting/') ? withLoadTimeout(import('./settingModules')) : { templates, styles }
}

/** Loads the class of a widget, settings page, panel, or version manager, or a theme's main module, by module ID. */
export async function loadModule(id: string): Promise<unknown> {
  await getBundledFiles(id)
  return registry.load(id)
}

/**
 * Loads the class of a widget or panel that a configuration specifies, and refuses any other class. Anyone can store a
 * configuration, and creating an instance of another class with their options could send a request in the user's name.
 */
export async function loadClass<Base extends abstract new (...args: never[]) => unknown>(
  id: string,
  base: Base,
): Promise<unknown> {
  const loaded = await loadModule(id)
  if (loaded !== base && !((loaded as Base | undefined)?.prototype instanceof base))
    throw new Error(`The default export of the module "${id}" is neither a widget nor a panel.`)
  return loaded
}

/** A template by its file's path, such as `widgets/Demo/Widget.html`. */
export async function loadTemplate(path: string): Promise<string> {
  const { templates } = await getBundledFiles(path)
  const load = templates[`../${path}`]
  return load ? withLoadTimeout(load()) : readText(path)
}

/** The text of a style sheet that is part of the build. Those of themes and added widgets remain separate files. */
export async function loadStyleText(path: string): Promise<string | undefined> {
  const { styles } = await getBundledFiles(path)
  const load = styles[`../${path}`]
  return load && withLoadTimeout(load())
}

/** A message bundle by its path without the ending, such as `widgets/Demo/nls/strings`. */
export function loadTexts(path: string): Promise<Texts> {
  return loadBundle(appUrl(`${path}.json`))
}
