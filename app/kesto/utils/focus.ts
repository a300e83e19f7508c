// Widgets from outside may import it from here.
export { default as keepFocusInside } from 'toolkit/trapFocus'
