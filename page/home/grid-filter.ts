import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { folderById, folderDisplayName } from '../threads/folder'
import { getFilteredThreads, shownFilter, type ThreadFilter } from './grid'

const TITLES = {
  active: 'Todas as Threads',
  archived: 'Threads Arquivadas',
  favorites: 'Threads Favoritas',
  tags: 'Explorar Tags',
}

/** The grid's title in the top bar. */
export const gridTitle = () => {
  if (state.currentTag) return t('Tag: {tag}', { tag: state.currentTag })
  const filter = shownFilter()
  return filter === 'folder' ? folderDisplayName(folderById(state.currentFolder)) || t('Projeto') : t(TITLES[filter])
}

/** The title above the cards, for the narrow layout, where no sidebar shows that it is a project. */
export const gridViewTitle = () =>
  shownFilter() === 'folder' ? t('Projeto: {nome}', { nome: gridTitle() }) : gridTitle()

/** The grid's scroll position, which is kept while a thread is open. */
export const gridScroll = { top: 0 }

const toTop = () => {
  gridScroll.top = 0
  redraw(() => document.querySelector('.scroller')?.scrollTo(0, 0))
}

const show = (filter: ThreadFilter, folder: string | null = null, tag = '') => {
  state.currentFilter = filter
  state.currentFolder = folder
  state.currentTag = tag
  state.currentSearch = tag
  showScreen('grid')
  toTop()
}

export const setFilter = (filter: Exclude<ThreadFilter, 'folder'>) => show(filter)

export const filterByFolder = (id: string) => show('folder', id)

/** Shows the threads that have exactly this tag. */
export const searchByTag = (tag: string) => show('active', null, tag)

/** Has screen readers announce how many threads were found, once the person has stopped typing. */
const announceFound = () => {
  const { length: n } = getFilteredThreads()
  if (state.currentSearch) announce(n ? t('Threads encontradas: {n}', { n }) : t('Não achei nada com isso'))
}
let announceTimer = 0

/** Searches as the person types. Typing leads from another screen to the grid, but clearing the field doesn't. */
export const handleSearch = (text: string) => {
  state.currentTag = ''
  state.currentSearch = text
  if (text && state.view !== 'grid') showScreen('grid')
  clearTimeout(announceTimer)
  announceTimer = window.setTimeout(announceFound, 1000)
  toTop()
}
