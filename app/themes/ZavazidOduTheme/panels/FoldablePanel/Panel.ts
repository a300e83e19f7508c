export { default } from 'themes/FoldableTheme/panels/FoldablePanel/Panel'
