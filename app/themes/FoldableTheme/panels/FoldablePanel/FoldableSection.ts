export { default } from 'themes/shared/panels/foldable/FoldableSection'
