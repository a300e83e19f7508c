// Widgets from outside may know it by this name.
export { default as keepFocusInside } from 'toolkit/keepFocusInside'
