// The theme is its style sheets and texts; nothing of it has to run.
export default {}
