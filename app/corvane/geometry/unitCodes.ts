export { default as metersOf, squareMetersOf, type Unit } from 'rules/units/metersOf'
