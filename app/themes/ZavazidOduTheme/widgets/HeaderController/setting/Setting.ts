export { default } from 'themes/shared/header/GroupSettingPage'
