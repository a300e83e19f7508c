import CheckBox from 'kesto/controls/CheckBox'
import PopupConfig from 'kesto/controls/PopupConfig'
import TabContainer from 'kesto/controls/TabContainer'
import make from 'toolkit/make'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { GPParamConfig, RecordSetDescription } from '../GPWidgetConfig'
import type texts from '../setting/nls/strings.json'
import FeatureSetRendererEditor from './FeatureSetRendererEditor'
import fieldsToShow from './fieldsToShow'

/** Sets how result features look, and what their pop-ups show. */
export default class FeatureSetResultEditor extends BaseEditor {
  override editorName = 'FeatureSetResultEditor'
  declare nls: typeof texts
  #rendererEditor: FeatureSetRendererEditor
  #enablePopupBox: CheckBox
  #popupConfig: PopupConfig

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-fsrse' })
    const { nls, param } = this
    const { popup, defaultValue } = param
    const { fields } = (defaultValue ?? {}) as RecordSetDescription
    this.#rendererEditor = this.own(new FeatureSetRendererEditor(args))
    const popupNode = make('div', 'popup-settings')
    const checked = popup?.enablePopup ?? true
    this.#enablePopupBox = this.own(new CheckBox({ text: nls.enablePopup, checked })).placeAt(popupNode)
    this.#popupConfig = this.own(
      new PopupConfig({ fields: fieldsToShow(fields, popup?.fields), title: popup?.title }),
    ).placeAt(popupNode)
    const tabs = [
      { title: nls.renderer, content: this.#rendererEditor.domNode },
      { title: nls.popup, content: popupNode },
    ]
    this.own(new TabContainer({ tabs, isNested: true }))
      .placeAt(this)
      .startup()
  }

  override getValue(): Required<Pick<GPParamConfig, 'renderer' | 'popup'>> {
    const popup = { ...this.#popupConfig.getConfig(), enablePopup: this.#enablePopupBox.getValue() }
    return { renderer: this.#rendererEditor.getValue()?.renderer ?? null, popup }
  }
}
