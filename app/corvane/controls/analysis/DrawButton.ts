import Control from 'toolkit/Control'
import type Geometry from '../../geometry/Geometry'
import Draw, { type DrawType } from '../../toolbars/draw'
import type AnalysisTool from './AnalysisTool'

/** While this button is pressed, the user draws shapes for a tool on the map. */
export default class DrawButton extends Control<{ draw: { geometry: Geometry } }> {
  toolbar: Draw | null = null
  checked = false

  constructor(
    label: string,
    private tool: AnalysisTool,
    private type: DrawType,
    /** Whether the button stays pressed after the first shape. */
    private staysActive = false,
  ) {
    super({
      template: '<button type="button" class="secondary" aria-pressed="false">${label}</button>',
      texts: { label },
    })
    this.listen(this.domNode, 'click', () => {
      if (!this.checked) this.activate()
      else if (this.toolbar!.isReceivingClicks) this.deactivate()
      else this.toolbar!.resume()
    })
    this.listen(this.domNode, 'keydown', ({ key }) => key === 'Escape' && this.deactivate())
  }

  set(name: string, value: unknown): void {
    if (name === 'checked' && !!value !== this.checked) value ? this.activate() : this.deactivate()
  }

  activate(): void {
    this.tool.beginDrawing(this)
    this.checked = true
    this.toolbar ??= this.#makeToolbar()
    this.toolbar.activate(this.type)
    this.tool.emit('drawtool-activate', {})
  }

  deactivate(): void {
    if (!this.checked) return
    this.checked = false
    this.toolbar?.deactivate()
    this.tool.emit('drawtool-deactivate', {})
  }

  override destroy(): void {
    this.deactivate()
    super.destroy()
  }

  #makeToolbar(): Draw {
    const toolbar = new Draw(this.tool.map, { node: this.domNode })
    this.own(
      toolbar.on('active-change', ({ isReceivingClicks }) => {
        this.domNode.ariaPressed = String(isReceivingClicks)
      }),
    )
    this.own(
      toolbar.on('draw-end', ({ geometry }) => {
        if (!this.staysActive) this.deactivate()
        this.emit('draw', { geometry })
      }),
    )
    return toolbar
  }
}
