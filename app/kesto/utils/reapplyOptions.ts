import type Control from 'toolkit/Control'

type Fields = Record<string, unknown>

/**
 * Finishes creating a control whose class may come from outside. Such a class initializes its fields after the base
 * constructor has run, which overwrites the options. So this applies the options again, and then fills the template.
 */
export default function reapplyOptions(control: Control, options: Fields, template?: string): void {
  const fields = control as unknown as Fields
  for (const [name, value] of Object.entries(options)) {
    if (value === undefined || fields[name] === value) continue
    if (name !== 'config') fields[name] = value
    else if (!hasAll(fields['config'], value as Fields))
      fields['config'] = { ...(fields['config'] as Fields), ...value }
  }
  control.applyTemplate(template || (fields['templateString'] as string | undefined))
}

function hasAll(config: unknown, options: Fields): boolean {
  return Object.entries(options).every(([name, value]) => (config as Fields | null)?.[name] === value)
}
