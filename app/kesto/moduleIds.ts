import registry from 'toolkit/registry'

/** Registers classes under the paths of their files. */
export function addClasses(files: Record<string, () => Promise<unknown>>): void {
  const byId = Object.entries(files).map(([file, load]) => [file.replace(/^\.\.\/|\.[jt]s$/g, ''), load])
  registry.add(Object.fromEntries(byId))
}
