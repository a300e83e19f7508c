// Widgets from outside may import it from here.
export { alongColumn, alongLine, default } from 'toolkit/navigateWithArrows'
