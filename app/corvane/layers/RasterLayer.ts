import OrluneImageServiceLayer from './OrluneImageServiceLayer'

/** The pixels of an image service, as the service colours them. */
export default class RasterLayer extends OrluneImageServiceLayer {
  override readonly declaredClass: string = 'corvane.layers.RasterLayer'
}
