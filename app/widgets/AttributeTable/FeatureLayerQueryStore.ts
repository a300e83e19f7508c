export { default } from 'kesto/controls/grid/FeatureLayerQueryStore'
