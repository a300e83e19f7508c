/** Reads a list such as "4001-4999 20004", and returns a function that checks whether an ID is in it. */
export default function createIdTest(text: string): (id: number) => boolean {
  const ranges = text
    .trim()
    .split(' ')
    .map((range) => range.split('-').map(Number))
  return (id) => ranges.some(([first, last = first]) => id >= first! && id <= last!)
}
