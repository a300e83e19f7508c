export { default, type FieldKind, typesOf } from 'rules/fields/fieldKinds'
