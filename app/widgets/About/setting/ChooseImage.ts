export { default } from 'kesto/controls/ChooseImage'
