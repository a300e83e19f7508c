import DateTimeEditor from './DateTimeEditor'
import GeneralEditorWrapperEditor from './GeneralEditorWrapperEditor'
import GetUrlObjectFromLayer from './GetUrlObjectFromLayer'
import LinerUnitEditor from './LinerUnitEditor'
import MultiValueChooser from './MultiValueChooser'
import MultiValueEditor from './MultiValueEditor'
import { DoubleNumberEditor, LongNumberEditor } from './NumberEditor'
import ObjectUrlEditor from './ObjectUrlEditor'
import SelectFeatureSetFromDraw from './SelectFeatureSetFromDraw'
import SimpleJsonEditor from './SimpleJsonEditor'
import UnsupportEditor from './UnsupportEditor'

/** Editors for single values, lists, and drawn features. */
export default {
  UnsupportEditor,
  MultiValueChooser,
  MultiValueEditor,
  LongNumberEditor,
  DoubleNumberEditor,
  GeneralEditorWrapperEditor,
  LinerUnitEditor,
  DateTimeEditor,
  ObjectUrlEditor,
  SimpleJsonEditor,
  SelectFeatureSetFromDraw,
  GetUrlObjectFromLayer,
}
