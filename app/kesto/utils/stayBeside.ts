// Widgets from outside may know it by this name.
export { besideOf, default, placeBeside } from 'toolkit/stayBeside'
