import type Control from 'toolkit/Control'

type Fields = Record<string, unknown>

/**
 * Ends the making of a control whose class others may have written. Plain fields of such a class come after all that
 * its base does, so they say only what holds where nothing was handed over; then its template is filled.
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
