import DrawResultFeatureSet from './FeatureSetRenderer'
import { ErrorResultRenderer, SimpleResultRenderer, UnsupportRenderer } from './MessageRenderer'
import RecordSetTable from './RecordSetRenderer'
import AddResultImageLayer from './ResultImageLayerRenderer'

/** All controls that show results. */
export default {
  UnsupportRenderer,
  SimpleResultRenderer,
  ErrorResultRenderer,
  RecordSetTable,
  DrawResultFeatureSet,
  AddResultImageLayer,
}
