import type { AppConfig, LiveAppConfig, ThemeManifest } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import applyLayout, { type Layout } from './applyLayout'
import type FramedApplication from './FramedApplication'
import { addHandler, applicationUrl, readFile, trackLatest } from './page'

const template = `<section aria-label="Look">
  <label class="field">Theme <select id="theme" class="kesto-input" data-attach-point="theme"></select></label>
  <div data-attach-point="status"></div>
  <div id="styles" class="choices" role="radiogroup" aria-label="Style" data-attach-point="styles"></div>
  <div id="layouts" class="choices" role="radiogroup" aria-label="Layout" data-attach-point="layouts"></div>
</section>`

type ThemeOptions = Pick<ThemeManifest, 'styles' | 'layouts'>

/** Selects the theme, a style by its color, and a layout by its preview image. */
export default class Appearance extends Control {
  private themeSelect = this.attached<HTMLSelectElement>('theme')
  private styles = this.attached('styles')
  private layouts = this.attached('layouts')
  private shownTheme = ''
  /** The layout selected here. Configurations don't say which layout they are based on. */
  private selectedLayout?: string
  /** The last style that each theme had. */
  private lastStyles = new Map<string | undefined, string | undefined>()
  private startRequest = trackLatest()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    addHandler(this.themeSelect, 'change', () => this.applyLayout(this.themeSelect.value))
    application.on('configChanged', (liveConfig) => void this.show(liveConfig))
    void this.load(
      async () => Promise.all((await readFile<string[]>('builder/themes.json')).map(makeOption)),
      (options) => {
        const { value } = this.themeSelect
        this.themeSelect.replaceChildren(...options.flatMap((option) => option ?? []))
        this.themeSelect.value = value || this.shownTheme
      },
      this.attached('status'),
    )
  }

  /** Call this when another application opens. */
  reset(): void {
    this.startRequest()
    this.selectedLayout = undefined
    this.lastStyles.clear()
  }

  private async show({ theme }: LiveAppConfig): Promise<void> {
    const name = theme?.name ?? ''
    this.themeSelect.value = name
    if (this.shownTheme !== name) {
      this.shownTheme = name
      const { styles, layouts }: ThemeOptions = await readManifest(name).catch(() => ({
        styles: [],
        layouts: [],
      }))
      if (this.shownTheme !== name) return
      this.styles.replaceChildren(...styles.map((style) => this.makeSwatch(style)))
      this.layouts.replaceChildren(...layouts.map((layout) => this.makePreview(name, layout)))
    }
    const selected = { style: this.application.current.theme?.styles?.[0], layout: this.selectedLayout }
    for (const radio of this.domNode.querySelectorAll<HTMLInputElement>('.choices input'))
      radio.checked = radio.value === selected[radio.name as keyof typeof selected]
  }

  private makeSwatch({ name, label, styleColor = '' }: ThemeManifest['styles'][number]): HTMLElement {
    const { application, shownTheme } = this
    const selectStyle = () =>
      shownTheme === application.current.theme?.name && application.send('styleChanged', { name })
    const swatch = makeChoice('style', name, label, () => application.change(selectStyle))
    swatch.style.backgroundColor = styleColor
    return swatch
  }

  private makePreview(theme: string, entry: ThemeManifest['layouts'][number]): HTMLElement {
    const { name, label, description = '' } = entry
    const item = makeChoice('layout', name, label, () => this.applyLayout(theme, name))
    const fileName = this.application.window.isRTL ? 'icon_rtl.png' : 'icon.png'
    const src = `${applicationUrl}themes/${theme}/layouts/${name}/${fileName}`
    item.append(Object.assign(new Image(240, 150), { src, alt: '' }), label ?? name)
    item.title = description
    return item
  }

  /** Lays out the application again, with everything in it, in one of a theme's layouts. */
  private applyLayout(name: string, layoutName = 'default'): Promise<void> {
    const { application } = this
    const isLatest = this.startRequest()
    return application.change(async () => {
      const [{ version, styles }, layout] = await Promise.all([
        readManifest(name),
        readFile<Layout>(`themes/${name}/layouts/${layoutName}/config.json`),
      ])
      if (!isLatest()) return
      const liveConfig = await application.withManifests(application.current)
      await application.withManifests({ widgetPool: {}, ...layout } as AppConfig)
      this.lastStyles.set(liveConfig.theme?.name, liveConfig.theme?.styles?.[0])
      const style = this.lastStyles.get(name) ?? styles[0]!.name
      const others = styles.flatMap((other) => (other.name === style ? [] : other.name))
      liveConfig.theme = { name, styles: [style, ...others], version }
      await application.replace(applyLayout(liveConfig, layout))
      this.selectedLayout = layoutName
    })
  }
}

function readManifest(theme: string): Promise<ThemeManifest> {
  return readFile(`themes/${theme}/manifest.json`)
}

/** Themes are identified by their folder. If a manifest can't be read, only that theme is missing from the list. */
async function makeOption(folder: string): Promise<HTMLOptionElement | undefined> {
  try {
    return new Option((await readManifest(folder)).label ?? folder, folder)
  } catch (error) {
    console.error(error)
    return undefined
  }
}

function makeChoice(name: string, value: string, title = value, onSelect: () => unknown): HTMLElement {
  const label = make('label', '', { title })
  const radio = make('input', '', { type: 'radio', name, value, ariaLabel: title })
  addHandler(radio, 'change', onSelect)
  label.append(radio)
  return label
}
