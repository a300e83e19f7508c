import appUrl from 'toolkit/appUrl'
import { readText } from 'toolkit/files'
import { loadBundle, type Texts } from 'toolkit/i18n'
import registry, { inTime } from 'toolkit/registry'
import { addClasses } from './moduleIds'

// The patterns must stand here as they are: the build reads them.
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

/** Settings pages have a list of their own: whoever looks at a map doesn't wait for it. */
async function filesBeside(path: string): Promise<{ templates: typeof templates; styles: typeof styles }> {
  return path.includes('/setting/') ? inTime(import('./settingModules')) : { templates, styles }
}

/** The class of a widget, a settings page, a panel or a version manager, or a theme's entry, by module id. */
export async function loadModule(id: string): Promise<unknown> {
  await filesBeside(id)
  return registry.load(id)
}

/**
 * The class that a configuration names for a widget or a panel. Whoever stored it may name any module that the page
 * publishes, and made with options of their own a request would be sent in the user's name.
 */
export async function loadClass<Base extends abstract new (...given: never[]) => unknown>(
  id: string,
  base: Base,
): Promise<unknown> {
  const found = await loadModule(id)
  if (found !== base && !((found as Base | undefined)?.prototype instanceof base))
    throw new Error(`The default export of the module "${id}" is neither a widget nor a panel.`)
  return found
}

/** A template by its file's path, such as `widgets/Demo/Widget.html`. */
export async function loadTemplate(path: string): Promise<string> {
  const { templates } = await filesBeside(path)
  const built = templates[`../${path}`]
  return built ? inTime(built()) : readText(path)
}

/** The text of a style sheet that came with the build; the sheets of themes and added widgets stay files. */
export async function loadStyleText(path: string): Promise<string | undefined> {
  const { styles } = await filesBeside(path)
  const built = styles[`../${path}`]
  return built && inTime(built())
}

/** A message bundle by its path without the ending, such as `widgets/Demo/nls/strings`. */
export function loadTexts(path: string): Promise<Texts> {
  return loadBundle(appUrl(`${path}.json`))
}
