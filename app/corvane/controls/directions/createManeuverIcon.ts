const svgNamespace = 'http://www.w3.org/2000/svg'

/** SVG paths in a 24 by 24 box. The user arrives from below. */
const iconPaths = {
  straight: 'M12 21V4m-5 5 5-5 5 5',
  bear: 'M10 21v-7l7-7m-6.5-.5H17.5v7',
  turn: 'M8 21v-9a3 3 0 0 1 3-3h8m-5-5 5 5-5 5',
  sharp: 'M8 21V7l9.5 9.5M10 17h7.5V9.5',
  uTurn: 'M16.5 21V9a4.5 4.5 0 0 0-9 0v9m-4-4 4 4 4-4',
  roundabout: 'M12 21v-5m0 0a4.5 4.5 0 1 1 4.5-4.5H21M18 8.5l3 3-3 3',
  fork: 'M12 21v-7l6-7m-4.5-.5H18.5V12M12 14 6 7',
  ferry: 'M4 15h16l-2.5 5h-11zM12 15V4l6 8h-6',
} as const

type IconName = keyof typeof iconPaths

const iconPatterns: [pattern: RegExp, iconName: IconName][] = [
  [/Roundabout/, 'roundabout'],
  [/UTurn/, 'uTurn'],
  [/Sharp/, 'sharp'],
  [/Fork|Exit|Merge|HighwayChange/, 'fork'],
  [/Bear|Ramp/, 'bear'],
  [/Turn|Door|Stairs|Elevator/, 'turn'],
  [/Ferry/, 'ferry'],
  [/Straight/, 'straight'],
]

/** The icon for a type of maneuver, in the color of the text. Null for departures and arrivals. */
export default function createManeuverIcon(type: unknown): SVGSVGElement | null {
  const name = String(type ?? '').replace('corvaneDMT', '')
  const [, iconName] = iconPatterns.find(([pattern]) => pattern.test(name)) ?? []
  if (!iconName) return null
  const icon = document.createElementNS(svgNamespace, 'svg')
  const path = document.createElementNS(svgNamespace, 'path')
  const stroke = { fill: 'none', stroke: 'currentColor', 'stroke-width': '2' }
  const round = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round' }
  const attributes = { viewBox: '0 0 24 24', width: '24', height: '24', 'aria-hidden': 'true' }
  for (const [key, value] of Object.entries(attributes)) icon.setAttribute(key, value)
  for (const [key, value] of Object.entries({ d: iconPaths[iconName], ...stroke, ...round }))
    path.setAttribute(key, value)
  // The paths are for turns to the right.
  if (/Left/.test(name)) path.setAttribute('transform', 'matrix(-1 0 0 1 24 0)')
  icon.append(path)
  return icon
}
