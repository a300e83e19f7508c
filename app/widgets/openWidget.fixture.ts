import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import type BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import freshPage from 'kesto/testPage'
import type { Texts } from 'toolkit/i18n'
import make from 'toolkit/make'
import { afterEach, inject } from 'vitest'

const modules = import.meta.glob<{ default: unknown }>(['./**/Widget.ts', './**/setting/Setting.ts'])
const jsonFiles = import.meta.glob<object>(['./**/config.json', './**/nls/strings.json'], {
  import: 'default',
})
const templates = import.meta.glob<string>('./**/*.html', { query: '?raw', import: 'default' })
const styles = import.meta.glob('./**/css/style.css')

interface OpenOptions {
  map?: CorvaneMap
  /** Overrides settings in the `config.json` of the widget's folder. */
  config?: Record<string, unknown>
  appConfig?: Partial<LiveAppConfig>
  /** The size of the panel that contains the widget, in pixels. */
  width?: number
  height?: number
}

const opened: { destroy(): void }[] = []
afterEach(() => {
  for (const thing of opened.splice(0).reverse()) thing.destroy()
})

/**
 * Opens the widget of a folder, with its template, texts, styles, and configuration. The widget and its map are
 * destroyed after the test:
 *
 *     const widget = await openWidget<Widget>('TimeSlider', { map: await openWebMap(webMap) })
 */
export default async function openWidget<W extends BaseWidget>(
  folder: string,
  { config, ...options }: OpenOptions = {},
): Promise<W> {
  const stored = (await jsonFiles[`./${folder}/config.json`]?.()) ?? {}
  const widget = await createControl<W>(folder, 'Widget', {
    ...options,
    config: { ...structuredClone(stored), ...config },
  })
  widget.setState('opened')
  widget.onOpen()
  return widget
}

/** Opens the settings page of a widget's folder. Call `setConfig` to show it another configuration. */
export function openSetting<S extends BaseWidgetSetting>(
  folder: string,
  options: OpenOptions = {},
): Promise<S> {
  return createControl<S>(`${folder}/setting`, 'Setting', options)
}

async function createControl<C extends BaseWidget | BaseWidgetSetting>(
  folder: string,
  file: string,
  { map, width = 360, height = 500, appConfig, config = {} }: OpenOptions,
): Promise<C> {
  const [module, templateString, nls] = await Promise.all([
    modules[`./${folder}/${file}.ts`]!(),
    templates[`./${folder}/${file}.html`]?.(),
    jsonFiles[`./${folder}/nls/strings.json`]?.(),
    styles[`./${folder}/css/style.css`]?.(),
  ])
  const Class = module.default as new (options: object) => C
  const control = new Class({
    id: 'widget',
    name: folder.split('/')[0],
    folderUrl: `/widgets/${folder}/`,
    nls: (nls ?? {}) as Texts,
    map,
    appConfig: { map: {}, portalUrl: `${inject('services')}/portal`, ...appConfig },
    config,
    ...(templateString && { templateString }),
  })
  if (map) opened.push(map)
  opened.push(control)
  const layout = document.getElementById(kestoConfig.layoutId) ?? freshPage()
  const frame = make('div')
  frame.style.cssText = `position: relative; inline-size: ${width}px; block-size: ${height}px`
  layout.append(frame)
  control.postCreate()
  control.placeAt(frame).startup()
  return control
}
