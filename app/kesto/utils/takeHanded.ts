import type Control from 'toolkit/Control'

type Fields = Record<string, unknown>

/**
 * Finishes creating a control whose class may come from outside. Such a class sets its fields after its base
 * constructor has run, which overrides the values passed to that. So this sets them again, and then fills the template.
 */
export default function takeHanded(control: Control, handed: Fields, template?: string): void {
  const fields = control as unknown as Fields
  for (const [name, value] of Object.entries(handed)) {
    if (value === undefined || fields[name] === value) continue
    if (name !== 'config') fields[name] = value
    else if (!hasAll(fields['config'], value as Fields))
      fields['config'] = { ...(fields['config'] as Fields), ...value }
  }
  control.takeTemplate(template || (fields['templateString'] as string | undefined))
}

function hasAll(config: unknown, handed: Fields): boolean {
  return Object.entries(handed).every(([name, value]) => (config as Fields | null)?.[name] === value)
}
