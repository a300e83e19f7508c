interface Size {
  width: number
  height: number
}

const gap = 40
/** Pixels that stay free at the page's edges. */
const margin = 8

/** Positions a window beside a click, or beside its panel if there isn't enough room, but always inside the page. */
export default function findHelpPosition(
  click: { x: number; y: number },
  helpWindow: Size,
  page: Size,
  isRightToLeft: boolean,
  panel?: { left: number; right: number } | null,
): { left: number; top: number } {
  const clamp = (position: number, length: number, available: number) =>
    Math.max(margin, Math.min(position, available - length - margin))
  const getLeft = () => {
    if (panel && page.width - click.x < panel.right - panel.left)
      return panel.left - helpWindow.width - 10 - gap
    if (!isRightToLeft) return click.x + gap
    const left = click.x - gap - helpWindow.width
    return panel && left < 0 ? panel.right + gap : left
  }
  return {
    left: clamp(getLeft(), helpWindow.width, page.width),
    top: clamp(click.y + 10, helpWindow.height, page.height),
  }
}
