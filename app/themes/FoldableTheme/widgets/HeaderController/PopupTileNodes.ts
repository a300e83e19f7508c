export { default } from 'themes/shared/header/PopupTileNodes'
