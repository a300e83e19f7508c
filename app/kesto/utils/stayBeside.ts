// Widgets from outside may import it from here.
export { default, placeNextTo as placeBeside, positionNextTo as besideOf } from 'toolkit/keepNextTo'
