/** A new record as editors offer it: how people draw it, and what it says before they write anything. */
export default function template(name: string, tool: string, attributes: object, description = '') {
  return { name, description, drawingTool: `corvaneFeatureEditTool${tool}`, prototype: { attributes } }
}
