// Widgets from outside may import it from here.
export { besideOf, default, placeBeside } from 'toolkit/stayBeside'
