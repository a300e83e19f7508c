// Widgets from outside may import it from here.
export {
  default,
  horizontalArrows as alongLine,
  verticalArrows as alongColumn,
} from 'toolkit/navigateWithArrows'
