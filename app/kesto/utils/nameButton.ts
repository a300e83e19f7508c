/** The earlier name of `labelPanelButton`, which copies of our themes may still use. */
export { default } from './labelPanelButton'
