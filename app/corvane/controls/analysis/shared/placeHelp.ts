interface Size {
  width: number
  height: number
}

const gap = 40
/** Pixels that stay free at the page's edges. */
const margin = 8

/** Positions a window beside a click, or beside its panel if there isn't enough room, but always inside the page. */
export default function placeHelp(
  click: { x: number; y: number },
  window: Size,
  page: Size,
  isRightToLeft: boolean,
  panel?: { left: number; right: number } | null,
): { left: number; top: number } {
  const inside = (at: number, length: number, all: number) =>
    Math.max(margin, Math.min(at, all - length - margin))
  const left = () => {
    if (panel && page.width - click.x < panel.right - panel.left) return panel.left - window.width - 10 - gap
    if (!isRightToLeft) return click.x + gap
    const before = click.x - gap - window.width
    return panel && before < 0 ? panel.right + gap : before
  }
  return {
    left: inside(left(), window.width, page.width),
    top: inside(click.y + 10, window.height, page.height),
  }
}
