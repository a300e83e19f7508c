import BaseWidget from 'kesto/BaseWidget'

/** A widget with its template in its class. */
export default class Widget extends BaseWidget {
  static override templateString = `
<div>This is a very simple widget. <button type="button" class="kesto-btn" data-attach-point="button">Get Map Id</button>.</div>`

  override postCreate(): void {
    this.listen(this.attached('button'), 'click', () => this._getMapId())
  }

  _getMapId(): void {
    alert(this.map.id)
  }
}
