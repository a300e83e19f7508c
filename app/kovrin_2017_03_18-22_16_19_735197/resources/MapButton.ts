import Control from 'ol/control/Control'

/** A button on the map, in a frame of its own. */
export default class MapButton extends Control {
  constructor(className: string, title: string, iconUrl: string, onPress: () => boolean) {
    const element = document.createElement('div')
    element.className = `${className} ol-unselectable ol-control`
    const button = document.createElement('button')
    const image = Object.assign(new Image(), { src: iconUrl, alt: '' })
    Object.assign(button, { type: 'button', title, ariaPressed: 'false' })
    button.addEventListener('click', () => {
      button.ariaPressed = String(onPress())
    })
    button.append(image)
    element.append(button)
    super({ element })
  }
}
