export { default } from 'kesto/controls/grid/FeatureLayerQueryResult'
