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

/** Arguments that can contain another function, and then use its result. */
const inputs = ['Raster', 'Raster2', 'DEM', 'FillRaster']

/** A function that a service applies to pixels before it sends them. Its arguments can contain other functions. */
export default class RasterFunction {
  readonly declaredClass = 'corvane.layers.RasterFunction'
  functionName: string | null = null
  functionArguments: Arguments | null = null
  /** The older name of `functionArguments`. */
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
    const args = members.functionArguments ?? rasterFunctionArguments ?? members.arguments
    this.functionArguments = args
      ? convertInputs(args, (inner) => new RasterFunction(inner as Options))
      : null
  }

  toJson(): RasterFunctionJSON {
    const args = this.functionArguments ?? this.arguments
    return withoutNulls({
      rasterFunction: this.functionName,
      rasterFunctionArguments: args && convertInputs(args, (inner) => new RasterFunction(inner).toJson()),
      variableName: this.variableName,
      outputPixelType: this.outputPixelType,
    }) as RasterFunctionJSON
  }
}

/** Copies arguments, and converts each function among them with `convert`. */
function convertInputs(args: Arguments, convert: (inner: object) => unknown): Arguments {
  const convertValue = (value: unknown) => (isFunction(value) ? convert(value) : copyOf(value))
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => {
      if (name === 'Rasters' && Array.isArray(value)) return [name, value.map(convertValue)]
      return [name, inputs.includes(name) ? convertValue(value) : copyOf(value)]
    }),
  )
}

function isFunction(value: unknown): value is object {
  return typeof value === 'object' && value !== null && ('rasterFunction' in value || 'functionName' in value)
}

/** Copies arrays and plain objects. Instances of classes stay the same. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf)
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype)
    return value
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, copyOf(part)]))
}
