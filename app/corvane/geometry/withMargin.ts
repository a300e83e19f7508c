import Extent from './Extent'

/** Adds a small margin to an extent, because services round coordinates slightly. */
export default function withMargin({ xmin, ymin, xmax, ymax, spatialReference }: Extent): Extent {
  const margin = spatialReference.isGeographic() ? 1e-7 : 0.01
  return new Extent(xmin - margin, ymin - margin, xmax + margin, ymax + margin, spatialReference)
}
