import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'

/** Logs when each hook of a widget runs, and shows how to access the map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-demo'

  override postCreate(): void {
    super.postCreate()
    console.log('postCreate')
  }

  override startup(): void {
    super.startup()
    this.attached('mapIdNode').textContent = `map id:${this.map.id}`
    console.log('startup')
  }

  override onOpen(): void {
    console.log('onOpen')
  }

  override onClose(): void {
    console.log('onClose')
  }

  override onMinimize(): void {
    console.log('onMinimize')
  }

  override onMaximize(): void {
    console.log('onMaximize')
  }

  override onSignIn(): void {
    console.log('onSignIn')
  }

  override onSignOut(): void {
    console.log('onSignOut')
  }
}
