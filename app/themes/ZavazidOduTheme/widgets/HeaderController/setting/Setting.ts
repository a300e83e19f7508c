export { default } from 'themes/FoldableTheme/widgets/HeaderController/setting/Setting'
