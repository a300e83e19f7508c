/** Red, green and blue from 0 to 255, alpha from 0 to 1. */
export default class Color {
  readonly declaredClass = 'corvane.Color'
  r = 0
  g = 0
  b = 0
  a = 1
}
