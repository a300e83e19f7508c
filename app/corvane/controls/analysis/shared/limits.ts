interface Measure {
  /** A travel option's kind, such as "StraightLine" or "DrivingTime". */
  type?: string | null
  units?: string | null
}

const maxStraightLineDistances = {
  Miles: 1000,
  Yards: 1_760_000,
  Feet: 5_280_000,
  Kilometers: 1609.34,
  Meters: 1_609_340,
}
const maxTravelDistances = {
  Miles: 300,
  Yards: 528_000,
  Feet: 1_584_000,
  Kilometers: 482.802,
  Meters: 482_802,
}
const maxTravelTimes = { Minutes: 300, Seconds: 18_000, Hours: 5 }

const limits = new Map<string, Record<string, number>>([
  ['StraightLine', maxStraightLineDistances],
  ...['Driving', 'Trucking', 'Walking'].flatMap((mode): [string, Record<string, number>][] => [
    [`${mode}Distance`, maxTravelDistances],
    [`${mode}Time`, maxTravelTimes],
  ]),
])

/** The largest distance or time that a tool accepts. */
export function getMaxInputByMode({ type, units }: Measure): number | undefined {
  const typeLimits = limits.get(type ?? '')
  return typeLimits && units && Object.hasOwn(typeLimits, units) ? typeLimits[units] : undefined
}

/** Sets the maximum of a number box. */
export function updateModeConstraints({
  validateWidget,
  type,
  units,
}: Measure & { validateWidget?: { constraints: { min?: number; max?: number } } | null }): void {
  if (!validateWidget || !type || !units) return
  validateWidget.constraints = { ...validateWidget.constraints, max: getMaxInputByMode({ type, units }) }
}
