export { default } from 'themes/shared/panels/foldable/FoldablePanel'
