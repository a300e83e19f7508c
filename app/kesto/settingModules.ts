import { addClasses } from './moduleIds'

// These patterns have to be literals, because the build reads them.
addClasses(
  import.meta.glob([
    '../widgets/**/setting/Setting.{ts,js}',
    '../themes/*/widgets/*/setting/Setting.{ts,js}',
  ]),
)
export const templates = import.meta.glob<string>(
  ['../widgets/**/setting/**/*.html', '../themes/*/widgets/**/setting/**/*.html'],
  { query: '?raw', import: 'default' },
)
export const styles = import.meta.glob<string>(
  ['../widgets/**/setting/**/*.css', '../themes/*/widgets/**/setting/**/*.css'],
  { query: '?raw', import: 'default' },
)
