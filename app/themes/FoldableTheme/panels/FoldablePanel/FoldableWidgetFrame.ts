export { default } from 'themes/shared/panels/foldable/FoldableWidgetFrame'
