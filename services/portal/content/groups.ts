import type { Role } from '../Users'

export interface Group {
  id: string
  title: string
  snippet: string
  tags: string[]
  access: 'public' | 'org'
  owner: Role
  members: Role[]
}

const groups: Group[] = [
  {
    id: 'basemaps',
    title: 'Base Maps',
    snippet: 'Background maps for your layers',
    tags: ['base map'],
    access: 'public',
    owner: 'publisher',
    members: ['publisher'],
  },
  {
    id: 'planning',
    title: 'City Planning',
    snippet: 'Maps used by the planning department',
    tags: ['planning'],
    access: 'org',
    owner: 'publisher',
    members: ['publisher', 'viewer'],
  },
  {
    id: 'analysis-layers',
    title: 'Quorvath Analysis Layers',
    snippet: 'Layers that are ready for analysis',
    tags: ['analysis'],
    access: 'public',
    owner: 'publisher',
    members: ['publisher'],
  },
]

export default groups
