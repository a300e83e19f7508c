import baseMap from '../baseMap'

export default baseMap('Parchment', 'parchment', 'The world as an old map shows it')
