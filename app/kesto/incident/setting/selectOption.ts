/** Selects a value in a list. If it is no longer offered, it stays there until another one is selected. */
export default function selectOption(list: HTMLSelectElement, value = ''): void {
  if (![...list.options].some((option) => option.value === value)) list.prepend(new Option(value))
  list.value = value
}
