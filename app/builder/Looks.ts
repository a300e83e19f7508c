import type { AppConfig, LiveAppConfig, ThemeManifest } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type FramedApplication from './FramedApplication'
import layOut, { type Layout } from './layOut'
import { application as folder, read, takeTurns, when } from './page'

const template = `<section aria-label="Look">
  <label class="field">Theme <select id="theme" class="kesto-input" data-attach-point="theme"></select></label>
  <div data-attach-point="themes"></div>
  <div id="styles" class="choices" role="radiogroup" aria-label="Style" data-attach-point="styles"></div>
  <div id="layouts" class="choices" role="radiogroup" aria-label="Layout" data-attach-point="layouts"></div>
</section>`

type Choices = Pick<ThemeManifest, 'styles' | 'layouts'>

/** Selects the theme, a style by its color, and a layout by its preview image. */
export default class Looks extends Control {
  private theme = this.attached<HTMLSelectElement>('theme')
  private styles = this.attached('styles')
  private layouts = this.attached('layouts')
  private shown = ''
  /** The layout selected here. Configurations don't say which layout they are based on. */
  private layout?: string
  /** The last style that each theme had. */
  private left = new Map<string | undefined, string | undefined>()
  private choose = takeTurns()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    when(this.theme, 'change', () => this.layOut(this.theme.value))
    application.on('shown', (live) => void this.show(live))
    void this.load(
      async () => Promise.all((await read<string[]>('builder/themes.json')).map(makeOption)),
      (options) => {
        const { value } = this.theme
        this.theme.replaceChildren(...options.flatMap((option) => option ?? []))
        this.theme.value = value || this.shown
      },
      this.attached('themes'),
    )
  }

  /** Call this when another application opens. */
  forget(): void {
    this.choose()
    this.layout = undefined
    this.left.clear()
  }

  private async show({ theme }: LiveAppConfig): Promise<void> {
    const name = theme?.name ?? ''
    this.theme.value = name
    if (this.shown !== name) {
      this.shown = name
      const { styles, layouts }: Choices = await manifestOf(name).catch(() => ({ styles: [], layouts: [] }))
      if (this.shown !== name) return
      this.styles.replaceChildren(...styles.map((style) => this.makeSwatch(style)))
      this.layouts.replaceChildren(...layouts.map((layout) => this.makePreview(name, layout)))
    }
    const chosen = { style: this.application.current.theme?.styles?.[0], layout: this.layout }
    for (const box of this.domNode.querySelectorAll<HTMLInputElement>('.choices input'))
      box.checked = box.value === chosen[box.name as keyof typeof chosen]
  }

  private makeSwatch({ name, label, styleColor = '' }: ThemeManifest['styles'][number]): HTMLElement {
    const { application, shown } = this
    const choose = () =>
      shown === application.current.theme?.name && application.send('styleChanged', { name })
    const swatch = makeChoice('style', name, label, () => application.change(choose))
    swatch.style.backgroundColor = styleColor
    return swatch
  }

  private makePreview(theme: string, entry: ThemeManifest['layouts'][number]): HTMLElement {
    const { name, label, description = '' } = entry
    const item = makeChoice('layout', name, label, () => this.layOut(theme, name))
    const picture = this.application.window.isRTL ? 'icon_rtl.png' : 'icon.png'
    const src = `${folder}themes/${theme}/layouts/${name}/${picture}`
    item.append(Object.assign(new Image(240, 150), { src, alt: '' }), label ?? name)
    item.title = description
    return item
  }

  /** Lays out the application again, with everything in it, in one of a theme's layouts. */
  private layOut(name: string, layoutName = 'default'): Promise<void> {
    const { application } = this
    const isLast = this.choose()
    return application.change(async () => {
      const [{ version, styles }, layout] = await Promise.all([
        manifestOf(name),
        read<Layout>(`themes/${name}/layouts/${layoutName}/config.json`),
      ])
      if (!isLast()) return
      const live = await application.withManifests(application.current)
      await application.withManifests({ widgetPool: {}, ...layout } as AppConfig)
      this.left.set(live.theme?.name, live.theme?.styles?.[0])
      const style = this.left.get(name) ?? styles[0]!.name
      const others = styles.flatMap((other) => (other.name === style ? [] : other.name))
      live.theme = { name, styles: [style, ...others], version }
      await application.replace(layOut(live, layout))
      this.layout = layoutName
    })
  }
}

function manifestOf(theme: string): Promise<ThemeManifest> {
  return read(`themes/${theme}/manifest.json`)
}

/** Themes are identified by their folder. If a manifest can't be read, only that theme is missing from the list. */
async function makeOption(folder: string): Promise<HTMLOptionElement | undefined> {
  try {
    return new Option((await manifestOf(folder)).label ?? folder, folder)
  } catch (error) {
    console.error(error)
    return undefined
  }
}

function makeChoice(name: string, value: string, title = value, choose: () => unknown): HTMLElement {
  const label = make('label', '', { title })
  const box = make('input', '', { type: 'radio', name, value, ariaLabel: title })
  when(box, 'change', choose)
  label.append(box)
  return label
}
