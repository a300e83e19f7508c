import { readText } from 'toolkit/files'
import { loadBundle, type Texts } from 'toolkit/i18n'
import registry from 'toolkit/registry'

// The patterns must stand here as they are: the build reads them.
const classes = import.meta.glob([
  '../widgets/**/{Widget,VersionManager}.{ts,js}',
  '../widgets/**/setting/Setting.{ts,js}',
  '../themes/*/{main,VersionManager}.{ts,js}',
  '../themes/*/panels/*/Panel.{ts,js}',
  '../themes/*/widgets/*/{Widget,VersionManager}.{ts,js}',
  '../themes/*/widgets/*/setting/Setting.{ts,js}',
])
const templates = import.meta.glob<string>(
  ['../widgets/**/*.html', '../themes/*/widgets/**/*.html', '../themes/*/panels/**/*.html'],
  { query: '?raw', import: 'default' },
)
const styles = import.meta.glob<string>(['../widgets/**/*.css', '../themes/*/widgets/**/*.css'], {
  query: '?raw',
  import: 'default',
})

registry.add(
  Object.fromEntries(
    Object.entries(classes).map(([file, load]) => [file.replace(/^\.\.\/|\.[jt]s$/g, ''), load]),
  ),
)
registry.add({
  'kesto/OnScreenWidgetPanel': () => import('./OnScreenWidgetPanel'),
})

/** The class of a widget, a settings page, a panel or a version manager, or a theme's entry, by module id. */
export function loadModule(id: string): Promise<unknown> {
  return registry.load(id)
}

/** A template by its file's path, such as `widgets/Demo/Widget.html`. */
export async function loadTemplate(path: string): Promise<string> {
  return templates[`../${path}`]?.() ?? readText(path)
}

/** The text of a style sheet that came with the build; the sheets of themes and added widgets stay files. */
export async function loadStyleText(path: string): Promise<string | undefined> {
  return styles[`../${path}`]?.()
}

/** A message bundle by its path without the ending, such as `widgets/Demo/nls/strings`. */
export function loadTexts(path: string): Promise<Texts> {
  return loadBundle(new URL(`${path}.json`, document.baseURI).href)
}
