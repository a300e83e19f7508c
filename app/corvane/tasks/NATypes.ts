/** The constants of network services, by the names that code uses. */
const NATypes = {
  LengthUnit: {
    corvaneFeet: 'corvaneNAUFeet',
    corvaneKilometers: 'corvaneNAUKilometers',
    corvaneMeters: 'corvaneNAUMeters',
    corvaneMiles: 'corvaneNAUMiles',
    corvaneNauticalMiles: 'corvaneNAUNauticalMiles',
    corvaneYards: 'corvaneNAUYards',
  },
  OutputLine: {
    NONE: 'corvaneNAOutputLineNone',
    STRAIGHT: 'corvaneNAOutputLineStraight',
    TRUE_SHAPE: 'corvaneNAOutputLineTrueShape',
    TRUE_SHAPE_WITH_MEASURE: 'corvaneNAOutputLineTrueShapeWithMeasure',
  },
  UTurn: {
    ALLOW_BACKTRACK: 'corvaneNFSBAllowBacktrack',
    AT_DEAD_ENDS_ONLY: 'corvaneNFSBAtDeadEndsOnly',
    NO_BACKTRACK: 'corvaneNFSBNoBacktrack',
    AT_DEAD_ENDS_AND_INTERSECTIONS: 'corvaneNFSBAtDeadEndsAndIntersections',
  },
  OutputPolygon: {
    NONE: 'corvaneNAOutputPolygonNone',
    SIMPLIFIED: 'corvaneNAOutputPolygonSimplified',
    DETAILED: 'corvaneNAOutputPolygonDetailed',
  },
  TravelDirection: {
    FROM_FACILITY: 'corvaneNATravelDirectionFromFacility',
    TO_FACILITY: 'corvaneNATravelDirectionToFacility',
  },
} as const

export default NATypes
