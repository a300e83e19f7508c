/** A template for new records in editors: how to draw them, and their initial values. */
export default function template(name: string, tool: string, attributes: object, description = '') {
  return { name, description, drawingTool: `corvaneFeatureEditTool${tool}`, prototype: { attributes } }
}
