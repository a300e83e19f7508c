/** Chooses a value in a list. One that isn't offered any more stays there until another is chosen. */
export default function choose(list: HTMLSelectElement, value = ''): void {
  if (![...list.options].some((option) => option.value === value)) list.prepend(new Option(value))
  list.value = value
}
