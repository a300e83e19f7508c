export { default as metresOf, squareMetresOf, type Unit } from 'rules/units/metresOf'
