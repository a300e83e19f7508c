import { fromJson } from 'corvane/renderers/jsonUtils'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import RendererChooser from 'kesto/controls/RendererChooser'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { RecordSetDescription } from '../GPWidgetConfig'
import type texts from '../setting/nls/strings.json'
import UnsupportEditor from './UnsupportEditor'

const types: Record<string, 'marker' | 'line' | 'fill'> = {
  corvaneGeometryPoint: 'marker',
  corvaneGeometryPolyline: 'line',
  corvaneGeometryPolygon: 'fill',
}

/** Sets how result features are drawn. */
export default class FeatureSetRendererEditor extends BaseEditor {
  override editorName = 'FeatureSetRendererEditor'
  declare nls: typeof texts
  #chooser: RendererChooser | null = null

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-fsre' })
    const { param, nls } = this
    const { geometryType = '', fields = [] } = (param.defaultValue ?? {}) as RecordSetDescription
    const renderer = fromJson(param.renderer)
    const type = types[geometryType]
    if (renderer || type) {
      const names = fields.map(({ name }) => name)
      this.#chooser = this.own(new RendererChooser({ renderer, type, fields: names }))
      this.#chooser.placeAt(this).startup()
    } else this.own(new UnsupportEditor({ message: nls.unSupportGeometryType })).placeAt(this)
  }

  override getValue(): { renderer: RendererJSON } | null {
    return this.#chooser && { renderer: this.#chooser.getRenderer().toJson() }
  }
}
