import type { LiveAppConfig, ThemeManifest } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type FramedApplication from './FramedApplication'
import furnish, { type Layout } from './furnish'
import { application as folder, read, takeTurns, when } from './page'

const template = `<section aria-label="Look">
  <label class="field">Theme <select id="theme" class="kesto-input" data-attach-point="theme"></select></label>
  <div data-attach-point="themes"></div>
  <div id="styles" class="choices" role="radiogroup" aria-label="Style" data-attach-point="styles"></div>
  <div id="layouts" class="choices" role="radiogroup" aria-label="Layout" data-attach-point="layouts"></div>
</section>`

type Choices = Pick<ThemeManifest, 'styles' | 'layouts'>

/** The theme, its styles in their colours, and its layouts as pictures of the page. */
export default class Looks extends Control {
  private theme = this.attached<HTMLSelectElement>('theme')
  private styles = this.attached('styles')
  private layouts = this.attached('layouts')
  private shown = ''
  /** The layout that was chosen here; no configuration tells of which it came. */
  private layout?: string
  /** The style that each theme was left with. */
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

  /** Another application has come. */
  forget(): void {
    this.layout = undefined
    this.left.clear()
  }

  private async show({ theme }: LiveAppConfig): Promise<void> {
    const name = theme?.name ?? ''
    if (this.shown !== name) {
      this.theme.value = this.shown = name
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
    const swatch = makeChoice('style', name, label, () => this.application.publish('styleChanged', { name }))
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

  /** Lays the application out anew, with all that it has, in one of a theme's layouts. */
  private async layOut(name: string, layoutName = 'default'): Promise<void> {
    const isLast = this.choose()
    const [{ version, styles }, layoutConfig] = await Promise.all([
      manifestOf(name),
      read<Layout>(`themes/${name}/layouts/${layoutName}/config.json`),
    ]).catch((error) => {
      // So that the same can be chosen once more.
      if (isLast()) this.theme.value = this.shown
      throw error
    })
    if (!isLast()) return
    const live = this.application.current
    this.left.set(live.theme?.name, live.theme?.styles?.[0])
    const style = this.left.get(name)
    this.layout = layoutName
    this.application.publish('themeChanged', {
      getName: () => name,
      getVersion: () => version,
      getStyles: () => styles,
      getCurrentStyle: () => ({ name: style ?? styles[0]!.name }),
      getCurrentLayout: () => ({ name: layoutName, layoutConfig: furnish(layoutConfig, live) }),
    })
  }
}

function manifestOf(theme: string): Promise<ThemeManifest> {
  return read(`themes/${theme}/manifest.json`)
}

/** A theme is called by its folder's name; one that can't be read leaves the others to choose from. */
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
