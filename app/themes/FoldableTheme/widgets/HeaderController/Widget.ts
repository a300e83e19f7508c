export { default } from 'themes/shared/header/PoolHeader'
