import type { AppConfig, ConfigElement, LiveAppConfig, Manifest, WidgetElement } from 'kesto/AppConfig'
import ConfigLoader from 'kesto/ConfigLoader'
import ConfigManager from 'kesto/ConfigManager'
import shared from 'kesto/shared/utils'
import { addManifest2WidgetJson, addManifestProperies } from 'kesto/utils/manifest'
import topic from 'toolkit/topic'
import applyLayout, { type Layout } from './applyLayout'
import { linkMapTools, updatePool } from './authored'
import StoredConfig from './StoredConfig'

const manifests: Record<string, Manifest> = import.meta.glob('../{widgets,themes}/**/manifest.json', {
  eager: true,
  import: 'default',
})
export const layouts: Record<string, Layout> = import.meta.glob(
  '../themes/{Billboard,Box,Dart,Demo,Foldable,Launchpad,Plateau,Tab,ZavazidOdu}Theme/layouts/*/config.json',
  { eager: true, import: 'default' },
)

const manager = ConfigManager.getInstance({ mode: 'config' })

function withManifests<Config extends AppConfig>(config: Config): Config {
  ConfigLoader.getInstance().addNeedValues(config)
  shared.visitElement(config, (element) => {
    if (!element.uri || element.manifest) return
    const manifest = structuredClone(manifests[`../${element.amdFolder}manifest.json`]!)
    manifest.label = manifest.name
    addManifestProperies(manifest)
    addManifest2WidgetJson(element as WidgetElement, manifest)
  })
  return config
}

/** Runs the application like the builder, but without a page, so that changes apply at once. */
export default class TestBuilder {
  #stored!: StoredConfig

  constructor(config: AppConfig) {
    this.open(config)
  }

  open(config: AppConfig): void {
    const complete = withManifests(structuredClone(config))
    linkMapTools(complete)
    topic.publish('builder/setAppConfig', complete)
    this.#stored = new StoredConfig(config, updatePool(this.live.getCleanConfig()), config)
  }

  get live(): LiveAppConfig {
    return manager.getAppConfig()
  }

  get saved(): AppConfig {
    return JSON.parse(JSON.stringify(this.#stored.save(updatePool(this.live.getCleanConfig()))))
  }

  /** Uses the layout at a path, or a theme's default layout. */
  applyLayout(name: string): void {
    const path = name in layouts ? name : `../themes/${name}/layouts/default/config.json`
    const layout = withManifests({ map: {}, widgetPool: {}, ...structuredClone(layouts[path]!) })
    this.#apply(applyLayout({ ...this.live, theme: { name: path.split('/')[2]! } }, layout))
  }

  edit(change: (live: LiveAppConfig) => unknown): void {
    const { live } = this
    change(live)
    this.#apply(live)
  }

  changeElement(id: string, changes: Partial<ConfigElement>): void {
    const current = this.live.getConfigElementById(id) as ConfigElement
    topic.publish(`builder/${current.widgets ? 'group' : 'widget'}Changed`, { ...current, ...changes })
  }

  #apply(config: AppConfig): void {
    topic.publish('builder/setAppConfig', withManifests(config))
  }
}
