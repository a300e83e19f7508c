import DrawResultFeatureSet from './FeatureSetRenderer'
import { ErrorResultRenderer, SimpleResultRenderer, UnsupportRenderer } from './MessageRenderer'
import RecordSetTable from './RecordSetRenderer'
import AddResultImageLayer from './ResultImageLayerRenderer'

/** Every way in which a result is shown. */
export default {
  UnsupportRenderer,
  SimpleResultRenderer,
  ErrorResultRenderer,
  RecordSetTable,
  DrawResultFeatureSet,
  AddResultImageLayer,
}
