import RecordList from 'kesto/controls/RecordList'
import TooltipDialog from 'kesto/controls/TooltipDialog'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import chartThemes, { type ChartTheme, getThemeColors } from '../chartThemes'

type SelectedTheme = Pick<ChartTheme, 'themeName' | 'className'>

/** The sample values in the small pies. */
const values = [0.35, 0.25, 0.42, 0.53, 0.69]

/** A button that opens a list of color themes. Each one is shown as a small pie with its name. */
export default class ChartThemeSelector extends Control<{ change: SelectedTheme }> {
  themes = chartThemes
  selectedTheme: SelectedTheme = toRecord(chartThemes[0]!)
  private list: RecordList<ChartTheme>
  private dialog: TooltipDialog

  constructor(label: string, node?: HTMLElement) {
    super(
      {
        template: '<button type="button" aria-haspopup="dialog"></button>',
        baseClass: 'corvaneCTselectedItemNode',
      },
      node,
    )
    this.list = this.own(
      new RecordList({ label, entries: this.themes, renderEntry: (theme) => createItem(theme) }),
    )
    this.list.domNode.classList.add('corvaneCTThemeChooserList')
    this.dialog = this.own(new TooltipDialog({ content: this.list, label }))
    this.list.on('select', ([theme]) => theme && this.handleSelect(theme))
    this.list.on('open', () => this.hideChooseNode())
    // Arrow keys select a theme and leave the list open. A click also closes it.
    this.listen(this.list.domNode, 'click', () => this.hideChooseNode())
    this.listen(this.domNode, 'click', () => this._onDropDownClick())
    this.selectTheme(this.selectedTheme)
  }

  /** Selects a theme, even if it isn't in the list. */
  selectTheme({ themeName, className }: SelectedTheme): void {
    this.selectedTheme = { themeName, className }
    const arrow = make('span', 'kesto-icon kesto-icon-down')
    this.domNode.replaceChildren(...createItem({ themeName, colors: getThemeColors(themeName) ?? [] }), arrow)
    this.list.selected = this.themes.filter((theme) => theme.themeName === themeName)
  }

  showChooseNode(): void {
    this.dialog.open(this.domNode)
    const [selected] = this.list.selected
    if (selected) this.list.reveal(selected)
    this.list.domNode.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  }

  hideChooseNode(): void {
    this.dialog.close()
  }

  private _onDropDownClick(): void {
    if (this.dialog.isOpen) this.hideChooseNode()
    else this.showChooseNode()
  }

  private handleSelect(theme: ChartTheme): void {
    this.selectTheme(toRecord(theme))
    this.emit('change', this.selectedTheme)
  }
}

function toRecord({ themeName, className }: ChartTheme): SelectedTheme {
  return { themeName, className }
}

function createItem({ themeName, colors }: Pick<ChartTheme, 'themeName' | 'colors'>): Node[] {
  const chart = make('span', 'corvaneCTThemeChart')
  const total = values.reduce((sum, value) => sum + value)
  let end = 0
  const slices = values.map((value, index) => {
    const start = end
    end += value / total
    return `${colors[index] ?? 'transparent'} ${start}turn ${end}turn`
  })
  chart.style.background = `conic-gradient(${slices.join(', ')})`
  return [chart, make('span', 'corvaneCTThemeName', { textContent: themeName, dir: 'ltr' })]
}
