/**
 * Coordinate systems whose first axis points north. Version 1.3 of WMS takes a box in the order of the axes,
 * so these want south and north before west and east. The geographic systems all belong to them.
 */
const northFirst = `
  2036 2044-2045 2065 2081-2083 2085-2086 2093 2096-2098 2105-2132 2169-2170 2176-2180 2193 2200 2206-2212
  2319-2462 2523-2549 2551-2735 2738-2758 2935-2941 2953 3006-3030 3034-3035 3058-3059 3068 3114-3118
  3126-3138 3300-3301 3328-3335 3346 3350-3352 3366 3416 3844 3907-3912 4001-4999 20004-20032 20064-20092
  21413-21423 21473-21483 21896-21899 22171-22177 22181-22187 22191-22197 25884 27205-27232 27391-27398 27492
  28402-28432 28462-28492 30161-30179 30800 31251-31259 31275-31279 31281-31290 31466-31700`
  .trim()
  .split(/\s+/)
  .map((range) => range.split('-').map(Number))

export default function isNorthFirst(wkid: number): boolean {
  return northFirst.some(([first, last = first]) => wkid >= first! && wkid <= last!)
}
