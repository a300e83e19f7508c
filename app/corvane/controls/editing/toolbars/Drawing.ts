import '../../../css/editorToolbar.css'
import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { CreateTool } from '../drawTools'
import type LayerEdit from '../saving/LayerEdit'
import ButtonToolBase from '../tools/ButtonToolBase'
import Cut from '../tools/Cut'
import Editing from '../tools/Editing'
import EditingTools from '../tools/EditingTools'
import Reshape from '../tools/Reshape'
import Selection from '../tools/Selection'
import SelectionTools from '../tools/SelectionTools'
import Union from '../tools/Union'
import Util from '../Util'
import ToolbarBase, { type ToolbarOptions } from './ToolbarBase'

export interface DrawingOptions extends ToolbarOptions {
  onApplyEdits(edits: LayerEdit[], callback?: (saved: LayerEdit[]) => void): void
  /** Deletes the selected features. */
  onDelete(): void
  onShowAttributeInspector(feature: Graphic): void
}

/** The feature editor's tools: selecting, drawing, deleting, cutting, merging, reshaping, undoing. */
export default class Drawing extends ToolbarBase {
  readonly declaredClass = 'corvane.controls.editing.toolbars.Drawing'
  #selected: Graphic[] = []

  constructor(
    private options: DrawingOptions,
    node?: HTMLElement | string | null,
  ) {
    super(options, node)
    const { layers, undoManager } = this.settings
    this.#addTools()
    for (const layer of layers)
      for (const type of ['selection-complete', 'selection-clear'] as const)
        this.own(layer.on(type, () => this._updateUI()))
    if (undoManager) this.own(undoManager.on('change', () => this._updateUI()))
    this.deactivate()
    this._updateUI()
  }

  /** Activates the drawing tool for the selected template. */
  activateEditing(tool: CreateTool, { geometryType }: FeatureLayer): void {
    const editing = this._tools['EDITING'] as Editing
    if (this._activeTool !== editing) this._activeTool?.deactivate()
    editing._activateTool(tool, geometryType)
    this._activeTool = editing
    editing.setChecked(true)
  }

  override _activateTool(key: string, isToggled = false): void {
    const { editor, templatePicker } = this.settings
    editor._activeTool = key
    if (key !== 'EDITING' && templatePicker?.getSelected()) templatePicker.clearSelection()
    editor._hideAttributeInspector()
    // The editor gets the clicks back when the tool is closed.
    editor._enableMapClickHandler()
    super._activateTool(key, isToggled)
  }

  /** Enables the tools that fit the selection and the undo history. */
  _updateUI(): void {
    const { settings, _tools: tools } = this
    const { layers, editor, userIds } = settings
    this.#selected = Util.getSelection(layers)
    const { length } = this.#selected
    for (const key of ['CLEAR', 'ATTRIBUTES']) tools[key]!.setEnabled(length > 0)
    // Selected features are deleted together, so the user has to be allowed to delete all of them.
    const canDelete = (layer: FeatureLayer) =>
      layer
        .getSelectedFeatures()
        .every((feature) => layer.getEditCapabilities({ feature, userId: userIds[layer.id] }).canDelete)
    tools['DELETE']!.setEnabled(length > 0 && layers.every(canDelete))
    tools['DELETE']!.setCount(editor._deletions.flatMap(({ deletes }) => deletes).length)
    tools['UNION']?.setEnabled(length > 1)
    // Disabled while an undo or redo is still being saved.
    tools['UNDO']?.setEnabled(editor.canUndo)
    tools['REDO']?.setEnabled(editor.canRedo)
  }

  #finishTool(key: string): void {
    const { editor } = this.settings
    const [first] = this.#selected
    if (key === 'ATTRIBUTES' && first) this.options.onShowAttributeInspector(first)
    // A tool that finishes late must not close one that was activated since.
    if (this._activeTool && this._activeTool === this._tools[key]) {
      this._activeTool.deactivate()
      this._activeTool = null
    }
    if (key === 'DELETE') this.options.onDelete()
    editor._activeTool = null
    this._updateUI()
  }

  #addTools(): void {
    const { settings, options } = this
    const { toolbarOptions, enableUndoRedo, editor } = settings
    const { cutVisible, mergeVisible, reshapeVisible } = toolbarOptions
    const { attributes, del, undo, redo } = EditingTools
    const getOptions = (key: string) => ({
      settings,
      onApplyEdits: options.onApplyEdits,
      onFinished: () => this.#finishTool(key),
    })
    const getToggleOptions = (key: string) => ({
      ...getOptions(key),
      onClick: () => this._activateTool(key, true),
    })
    const addButton = (key: string, definition: object, onClick = () => this.#finishTool(key)) =>
      this.addTool(key, new ButtonToolBase({ ...definition, settings, onClick }))
    const createHandler = (method: '_undo' | '_redo') => () => {
      for (const key of ['UNDO', 'REDO']) this._tools[key]!.setEnabled(false)
      void editor[method]()
    }
    this.addTool('SELECT', new Selection(getToggleOptions('SELECT')))
    addButton('CLEAR', SelectionTools.selectClear, () => editor._clearSelection(false))
    this.addSeparator()
    addButton('ATTRIBUTES', attributes)
    this.addSeparator()
    this.addTool('EDITING', new Editing(getToggleOptions('EDITING')))
    addButton('DELETE', del)
    if (cutVisible || mergeVisible || reshapeVisible) this.addSeparator()
    if (cutVisible) this.addTool('CUT', new Cut(getToggleOptions('CUT')))
    if (mergeVisible) this.addTool('UNION', new Union(getOptions('UNION')))
    if (reshapeVisible) this.addTool('RESHAPING', new Reshape(getToggleOptions('RESHAPING')))
    if (!enableUndoRedo) return
    this.addSeparator()
    addButton('UNDO', undo, createHandler('_undo'))
    addButton('REDO', redo, createHandler('_redo'))
  }
}
