import withoutNulls from './imageService/withoutNulls'

type Arguments = Record<string, unknown>

export interface RasterFunctionJSON {
  rasterFunction?: string
  rasterFunctionArguments?: Arguments
  variableName?: string
  outputPixelType?: string
}

type Options = RasterFunctionJSON & {
  functionName?: string | null
  functionArguments?: Arguments | null
  arguments?: Arguments | null
}

/** Arguments that may hold another function, whose result then goes in. */
const inputs = ['Raster', 'Raster2', 'DEM', 'FillRaster']

/** What a service makes of its pixels before it sends them: a function by its name, perhaps with others inside. */
export default class RasterFunction {
  readonly declaredClass = 'corvane.layers.RasterFunction'
  functionName: string | null = null
  functionArguments: Arguments | null = null
  /** Older name of the same. */
  arguments: Arguments | null = null
  variableName: string | null = null
  outputPixelType: string | null = null

  constructor(record?: Options | RasterFunction | null) {
    if (!record || typeof record !== 'object') return
    const { rasterFunction, rasterFunctionArguments, declaredClass, ...members } = record as Options & {
      declaredClass?: string
    }
    this.functionName = rasterFunction ?? null
    Object.assign(this, members)
    const given = members.functionArguments ?? rasterFunctionArguments ?? members.arguments
    this.functionArguments = given ? withInputs(given, (inner) => new RasterFunction(inner as Options)) : null
  }

  toJson(): RasterFunctionJSON {
    const given = this.functionArguments ?? this.arguments
    return withoutNulls({
      rasterFunction: this.functionName,
      rasterFunctionArguments: given && withInputs(given, (inner) => new RasterFunction(inner).toJson()),
      variableName: this.variableName,
      outputPixelType: this.outputPixelType,
    }) as RasterFunctionJSON
  }
}

/** A copy of some arguments, with each function among them as `change` makes it. */
function withInputs(given: Arguments, change: (inner: object) => unknown): Arguments {
  const changed = (value: unknown) => (isFunction(value) ? change(value) : copyOf(value))
  return Object.fromEntries(
    Object.entries(given).map(([name, value]) => {
      if (name === 'Rasters' && Array.isArray(value)) return [name, value.map(changed)]
      return [name, inputs.includes(name) ? changed(value) : copyOf(value)]
    }),
  )
}

function isFunction(value: unknown): value is object {
  return typeof value === 'object' && value !== null && ('rasterFunction' in value || 'functionName' in value)
}

/** Values with methods of their own stay what they are. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf)
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype)
    return value
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, copyOf(part)]))
}
