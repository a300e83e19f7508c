import type CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/symbols/jsonUtils'
import CheckBox from 'kesto/controls/CheckBox'
import FilteringSelect from 'kesto/controls/FilteringSelect'
import URLInput from 'kesto/controls/URLInput'
import { getTypeByGeometryType } from 'kesto/utils/fields'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type BaseEditor from './BaseEditor'
import type { EditorArguments, EditorTexts } from './BaseEditor'
import DataFileEditor from './editors/DataFileEditor'
import RasterLayerEditor from './editors/RasterLayerEditor'
import SelectFeatureSetFromFile from './editors/SelectFeatureSetFromFile'
import SelectFeatureSetFromLayer from './editors/SelectFeatureSetFromLayer'
import SelectFeatureSetFromUrl from './editors/SelectFeatureSetFromUrl'
import simpleEditors from './editors/simpleEditors'
import type { GPParamConfig, RecordSetDescription } from './GPWidgetConfig'

type EditorClass = new (args: EditorArguments) => BaseEditor
export type Direction = 'input' | 'output'
type EditorOwner = { uid?: string } & Pick<EditorArguments, 'config' | 'appConfig'>

const { UnsupportEditor, GeneralEditorWrapperEditor } = simpleEditors

/** Editors by name. A parameter can specify one as its `editorName`. */
const editorClasses: Record<string, EditorClass> = {
  MultiValueChooser: simpleEditors.MultiValueChooser,
  MultiValueEditor: simpleEditors.MultiValueEditor,
  LongNumberTextBox: simpleEditors.LongNumberEditor,
  DoubleNumberTextBox: simpleEditors.DoubleNumberEditor,
  LinerUnitEditor: simpleEditors.LinerUnitEditor,
  DateTimeEditor: simpleEditors.DateTimeEditor,
  ObjectUrlEditor: simpleEditors.ObjectUrlEditor,
  SimpleJsonEditor: simpleEditors.SimpleJsonEditor,
  SelectFeatureSetFromDraw: simpleEditors.SelectFeatureSetFromDraw,
  GetUrlObjectFromLayer: simpleEditors.GetUrlObjectFromLayer,
  DataFileEditor,
  RasterLayerEditor,
  SelectFeatureSetFromLayer,
  SelectFeatureSetFromUrl,
  SelectFeatureSetFromFile,
}

/** All editors that haven't been destroyed, in the order in which they were created. */
const activeEditors = new Set<BaseEditor>()

let map: CorvaneMap
let nls: EditorTexts

/** Creates the editors of all parameters, for the widget and for its settings page. */
const editorManager = {
  /** Applies to editors that are created from now on. */
  setMap(value: CorvaneMap): void {
    map = value
  },

  setNls(value: EditorTexts): void {
    nls = value
  },

  /** The settings page adds the editors that only it needs. */
  addEditors(added: Record<string, EditorClass>): void {
    Object.assign(editorClasses, added)
  },

  createEditor(
    param: GPParamConfig,
    direction: Direction,
    context: EditorArguments['context'],
    { uid, config, appConfig }: EditorOwner = {},
  ): BaseEditor {
    const name = getEditorName(param, direction, context)
    const { defaultValue: value } = param
    const style = { inlineSize: '100%' }
    const args = { param, widgetUID: uid, config, appConfig, map, nls, context, editorManager, style }
    const editor = instantiateEditor(name, value ? { ...args, value } : args)
    connect(editor, name)
    return editor
  },
}
export default editorManager

function getEditorName(
  { dataType, editorName, choiceList, featureSetMode }: GPParamConfig,
  direction: Direction,
  context: EditorArguments['context'],
): string {
  const isList = dataType.includes('GPMultiValue')
  if (editorName && !isList) return editorName
  if (direction !== 'input') return outputEditors[dataType] ?? 'ShowMessage'
  if (dataType === 'GPMultiValue:GPFeatureRecordSetLayer') return 'UnsupportEditor'
  if (isList) return choiceList?.length ? 'MultiValueChooser' : 'MultiValueEditor'
  if (dataType === 'GPString' && choiceList?.length) return 'Select'
  if (dataType !== 'GPFeatureRecordSetLayer') return inputEditors[dataType] ?? 'UnsupportEditor'
  if (context === 'setting') return 'FeatureSetEditorChooser'
  return featureSetEditors[featureSetMode ?? ''] ?? 'UnsupportEditor'
}

const inputEditors: Record<string, string> = {
  GPLong: 'LongNumberTextBox',
  GPDouble: 'DoubleNumberTextBox',
  GPString: 'TextBox',
  GPBoolean: 'CheckBox',
  GPLinearUnit: 'LinerUnitEditor',
  GPDate: 'DateTimeEditor',
  GPDataFile: 'DataFileEditor',
  GPRasterDataLayer: 'RasterLayerEditor',
  GPRecordSet: 'SimpleJsonEditor',
}

const featureSetEditors: Record<string, string> = {
  draw: 'SelectFeatureSetFromDraw',
  layers: 'SelectFeatureSetFromLayer',
  url: 'SelectFeatureSetFromUrl',
  file: 'SelectFeatureSetFromFile',
}

const outputEditors: Record<string, string> = {
  GPFeatureRecordSetLayer: 'FeatureSetResultEditor',
  GPRecordSet: 'RecordSetEditor',
}

/** What the settings page shows for outputs without settings. */
const outputDescriptions: Record<string, string> = {
  GPRecordSet: 'table',
  GPDataFile: 'link',
  GPRasterDataLayer: 'link',
}

function instantiateEditor(name: string, args: EditorArguments): BaseEditor {
  const { param } = args
  const { dataType, defaultValue } = param
  const label = param.label || param.name
  const text = String(defaultValue ?? '')
  const wrap = (gEditor: CheckBox | ValidationTextBox) => new GeneralEditorWrapperEditor({ ...args, gEditor })
  switch (name) {
    case 'UnsupportEditor':
      return new UnsupportEditor({ ...args, message: `type ${dataType} is not supported for now.` })
    case 'ShowMessage':
      return new UnsupportEditor({ ...args, message: outputDescriptions[dataType] ?? 'text' })
    case 'Select':
      return new GeneralEditorWrapperEditor({
        ...args,
        gEditor: createSelect(label, param),
        editorName: name,
      })
    case 'TextBox':
      return wrap(new ValidationTextBox({ label, value: text }))
    case 'URLInput':
      return wrap(new URLInput({ label, required: false, value: text }))
    case 'CheckBox':
      return wrap(new CheckBox({ checked: text === 'true' }))
    case 'SelectFeatureSetFromDraw':
      if (param.defaultValue === undefined)
        return new UnsupportEditor({ ...args, message: 'No defaultValue property.' })
      return new simpleEditors.SelectFeatureSetFromDraw({ ...args, ...getDrawOptions(param) })
  }
  const Editor = Object.hasOwn(editorClasses, name) && editorClasses[name]
  return Editor ? new Editor(args) : new UnsupportEditor({ ...args, message: `wrong editorName.${name}` })
}

function createSelect(label: string, { choiceList, defaultValue }: GPParamConfig): FilteringSelect<string> {
  const entries = (choiceList ?? []).map((value) => ({ value, label: String(value) }))
  return new FilteringSelect({ label, entries, value: defaultValue as string | undefined })
}

function getDrawOptions({ defaultValue, symbol }: GPParamConfig): Partial<EditorArguments> {
  const { geometryType } = (defaultValue ?? {}) as RecordSetDescription
  const kind = getTypeByGeometryType(geometryType ?? '')
  if (!kind) return { showClear: true }
  return { showClear: true, types: [kind], ...(symbol && { [`${kind}Symbol`]: fromJson(symbol) }) }
}

/**
 * Connects an editor with the one that it follows, and with those that follow it, if they belong to the same widget.
 */
function connect(editor: BaseEditor, name: string): void {
  const { param, widgetUID } = editor
  const isInSameWidget = (other: BaseEditor) => other.widgetUID === widgetUID
  if (param.editorDependParamName) editor.dependParam = param.editorDependParamName
  if (editor.dependParam)
    for (const other of activeEditors)
      if (isInSameWidget(other) && other.param.name === editor.dependParam) editor.update(other.getValue())
  if (name === 'SelectFeatureSetFromLayer')
    editor.on('change', () => {
      for (const other of activeEditors)
        if (isInSameWidget(other) && other.dependParam === param.name) other.update(editor.getValue())
    })
  activeEditors.add(editor)
  editor.own({ remove: () => activeEditors.delete(editor) })
}
