// Widgets from outside may know it by this name.
export { alongColumn, alongLine, default } from 'toolkit/navigateWithArrows'
