/*
 * Renders a small table with a row of longitude and latitude for the marked location and another
 * for the pointer. The constructor fills in the template, adds an icon to each row and starts with
 * placeholders. The methods then replace a row's texts in pairs, longitude first, or hide the
 * pointer's row.
 */
import Control from 'toolkit/Control'
import jsapi from '../../nls/jsapi'
import type MapSymbol from '../../symbols/MapSymbol'
import { drawSymbol } from '../../symbols/preview'
import cursorImage from '../images/cursor16x24.png'

const placeholder = '---'

/**
 * The backslashes keep `${NLS_longitude}` and the others in the string as text. Without them, this
 * module would try to evaluate them as its own variables.
 */
const template = `
<table class="corvaneMeasurementResultTable">
  <thead>
    <tr><td></td><th scope="col">\${NLS_longitude}</th><th scope="col">\${NLS_latitude}</th></tr>
  </thead>
  <tbody>
    <tr>
      <th scope="row" class="corvaneMeasurementTableCell" aria-label="\${pin}" data-attach-point="pinCell"></th>
      <td class="corvaneMeasurementTableCell" dir="ltr" data-attach-point="markerLongitude"></td>
      <td class="corvaneMeasurementTableCell" dir="ltr" data-attach-point="markerLatitude"></td>
    </tr>
    <tr data-attach-point="_mouseRow">
      <th scope="row" class="corvaneMeasurementTableCell" aria-label="\${pointer}" data-attach-point="mouseCell"></th>
      <td class="corvaneMeasurementTableCell" dir="ltr" data-attach-point="mouseLongitude"></td>
      <td class="corvaneMeasurementTableCell" dir="ltr" data-attach-point="mouseLatitude"></td>
    </tr>
  </tbody>
</table>`

/** The coordinates of the marked location and of the pointer. */
export default class LocationTable extends Control {
  /**
   * Field initializers run right after `super()` returns, so the cells are known before the
   * constructor calls `clear()`.
   */
  #markerCells = [this.attached('markerLongitude'), this.attached('markerLatitude')]
  #mouseCells = [this.attached('mouseLongitude'), this.attached('mouseLatitude')]

  constructor(pointSymbol: MapSymbol, node: HTMLElement) {
    super({ template, texts: jsapi.widgets.measurement }, node)
    this.attached('mouseCell').append(Object.assign(new Image(16, 24), { src: cursorImage, alt: '' }))
    // A symbol that can't be drawn costs the row its icon, not the whole table.
    try {
      const icon = drawSymbol(pointSymbol, { width: 26, height: 26 })
      icon.classList.add('corvaneLocationResultSymbol')
      this.attached('pinCell').append(icon)
    } catch (error) {
      console.warn('The marker symbol can’t be drawn.', error)
    }
    this.clear()
  }

  clear(): void {
    this.showMarker()
    this.showMouse()
  }

  showMarker(texts: [string, string] = [placeholder, placeholder]): void {
    setTexts(this.#markerCells, texts)
  }

  showMouse(texts: [string, string] = [placeholder, placeholder]): void {
    setTexts(this.#mouseCells, texts)
  }

  set hasMouseRow(hasMouseRow: boolean) {
    this.attached('_mouseRow').hidden = !hasMouseRow
  }
}

function setTexts(cells: HTMLElement[], texts: string[]): void {
  // The position decides which text goes where. `textContent` shows the marks for minutes and
  // seconds literally.
  for (const [index, cell] of cells.entries()) cell.textContent = texts[index]!
}
