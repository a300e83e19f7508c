// A small library that finds elements and works on all of them at once:
//     $('.list .item').text('Found').on('click', () => alert('Clicked'))
{
  class Picked {
    constructor(selector) {
      this.elements = [...document.querySelectorAll(selector)]
    }

    on(type, listener) {
      for (const element of this.elements) element.addEventListener(type, listener)
      return this
    }

    text(value) {
      for (const element of this.elements) element.textContent = value
      return this
    }
  }

  window.$ = (selector) => new Picked(selector)
}
