import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import type Handle from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { LiveAppConfig, WidgetElement } from '../AppConfig'
import type BaseWidget from '../BaseWidget'
import type { PopupUnion } from '../MapManager'
import WidgetManager from '../WidgetManager'
import PopupAction, { type PopupEvent } from './PopupAction'

export interface ActionOptions {
  name: string
  map: CorvaneMap
  popupUnion: PopupUnion
  appConfig: LiveAppConfig
}

/** A pop-up's button that passes the selected feature to a widget. It is hidden if the widget can't use the feature. */
export default abstract class WidgetAction {
  name: string
  map: CorvaneMap
  popupUnion: PopupUnion
  appConfig: LiveAppConfig
  protected widgetState?: WidgetElement
  protected readonly button: PopupAction
  #handle: Handle

  constructor(
    { name, map, popupUnion, appConfig }: ActionOptions,
    private readonly widgetName: string,
    label: string,
    baseClass: string,
  ) {
    this.name = name
    this.map = map
    this.popupUnion = popupUnion
    this.appConfig = appConfig
    this.findWidget()
    this.button = new PopupAction({
      popupUnion,
      buttonInfo: {
        label,
        baseClass,
        onClick: (feature, showEvent) => void this.runAction(feature, showEvent),
      },
    })
    this.button.hide()
    this.button.on('selectionChange', (feature) => void this.updateButton(feature))
    this.#handle = topic.subscribe('appConfigChanged', (config: LiveAppConfig) => {
      this.appConfig = config
      this.findWidget()
    })
  }

  private findWidget(): void {
    this.widgetState = this.appConfig.getConfigElementsByName(this.widgetName)[0] as WidgetElement | undefined
  }

  /** Shows or hides the button for a feature. Responses that arrive after another one was selected are ignored. */
  private async updateButton(feature: Graphic | undefined): Promise<void> {
    const isSupported =
      !!feature && !!this.widgetState?.visible && (await this.canActOn(feature).catch(() => false))
    if (feature !== this.button._selectedFeature) return
    if (isSupported) this.show()
    else this.hide()
  }

  private async runAction(feature?: Graphic, showEvent?: PopupEvent): Promise<void> {
    if (!feature || !this.widgetState?.visible) return
    try {
      const widget = await WidgetManager.getInstance().triggerWidgetOpen(this.widgetState.id)
      this.act(widget, feature, showEvent)
    } catch (error) {
      console.error(error)
    }
  }

  protected abstract canActOn(feature: Graphic): Promise<boolean>
  protected abstract act(widget: BaseWidget, feature: Graphic, showEvent?: PopupEvent): void

  show(): void {
    this.button.show()
  }

  hide(): void {
    this.button.hide()
  }

  destroy(): void {
    this.#handle.remove()
    this.button.destroy()
  }
}
