import type DrawBox from 'kesto/controls/DrawBox'
import type { ReportLayer } from './ReportConfig'
import ReportDialog, { type DialogOptions } from './ReportDialog'
import { lineSymbol, pointSymbol, polygonSymbol } from './symbols'

const template = `
<div>
  <label>\${nls.chooseALayer}: <select class="kesto-input" data-attach-point="selectLayer"><option></option></select></label>
  <div hidden data-attach-point="drawErrorInstructionsNode">
    <p>\${nls.drawErrorInstructions}</p>
    <div data-attach-point="drawBoxNode"></div>
  </div>
  <p role="status" hidden data-attach-point="sendingNode">\${nls.sending}</p>
</div>`

/** Reports an error that the user draws on the map. */
export default class DrawErrorDialog extends ReportDialog {
  protected tab = { title: this.options.nls.draw, event: 'draw-end' as const }

  constructor(
    options: DialogOptions,
    public drawBox: DrawBox,
  ) {
    super(options, template, 'vqs-draw-error-dialog')
    this.own(drawBox).placeAt(this.attached('drawBoxNode'))
    drawBox.setPointSymbol(pointSymbol)
    drawBox.setLineSymbol(lineSymbol)
    drawBox.setPolygonSymbol(polygonSymbol)
    drawBox.on('draw-end', (graphic) => {
      drawBox.clear()
      this.openForm(graphic)
    })
  }

  override startup(): void {
    super.startup()
    this.drawBox.startup()
  }

  /** Does nothing, because the user first has to select a drawing tool. */
  override activate(): void {}

  override deactivate(): void {
    this.drawBox.reset()
  }

  protected override showLayer(layer: ReportLayer | undefined): void {
    if (!layer) this.deactivate()
    this.attached('drawErrorInstructionsNode').hidden = !layer
  }
}
