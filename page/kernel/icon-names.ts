import type { IconName } from './icon'

/** Icons that old data names with the prefix "fa-", and that are called the same without it. */
const UNCHANGED = `
  folder folder-open folder-plus folder-tree user users user-plus briefcase heart lightbulb rocket palette code
  book music camera graduation-cap star file file-image file-code image history clock check circle-check plus
  minus save eye download upload copy pen chevron-down chevron-up chevron-right chevron-left arrow-left archive
  sun moon globe terminal tag link lock plug database brain search calendar paperclip play redo undo eraser
  route flag circle laptop wrench crown cloud chart-line clipboard-check align-left
`

/** Icons that old data names with the prefix "fa-", and that were renamed: the present name, then the former ones. */
const CHANGED = `
  users-round user-group
  circle-user user-circle
  shield-check user-shield
  user-cog users-gear
  gamepad-2 gamepad
  activity heartbeat
  git-branch code-branch
  flask-conical flask
  file-text file-alt file-lines file-pdf file-word
  file-spreadsheet file-csv
  file-plus file-medical
  file-input file-import
  file-output file-export
  loader-circle spinner circle-notch
  refresh-cw sync rotate arrows-rotate
  x times xmark
  circle-x times-circle circle-xmark
  circle-check-big check-circle
  circle-help circle-question
  info circle-info
  circle-alert exclamation-circle
  triangle-alert exclamation-triangle triangle-exclamation
  diff plus-minus
  save floppy-disk
  trash-2 trash trash-alt
  eye-off eye-slash
  clipboard-paste paste
  chevron-down caret-down
  chevron-right caret-right
  archive box-archive
  messages-square comments
  message-square comment
  message-circle-more comment-dots
  send paper-plane
  zap bolt
  key-round key
  shield-half shield-halved
  network network-wired diagram-project project-diagram
  cpu microchip
  layers layer-group
  wand-sparkles wand-magic-sparkles
  bot robot
  square-kanban trello jira
  list-checks list-check
  columns-2 table-columns columns
  layout-grid th-large
  list list-ul
  sliders-horizontal sliders sliders-h
  settings cog
  menu bars
  log-out sign-out-alt
  log-in arrow-right-to-bracket
  search magnifying-glass
  ellipsis-vertical ellipsis-v
  share-2 share-nodes
  square stop
  rotate-ccw rotate-left
  rotate-cw rotate-right
  building-2 building
  pin thumbtack
  target bullseye
  flag flag-checkered
  mail envelope
  gauge gauge-high
  hourglass hourglass-half
  footprints shoe-prints
  cloud-upload cloud-upload-alt cloud-arrow-up
  ticket ticket-alt
  power power-off
  square-arrow-out-up-right arrow-up-right-from-square
  upload arrow-up-from-bracket
`

const ICONE_LEGADO: Record<string, string> = {}
for (const name of UNCHANGED.trim().split(/\s+/)) ICONE_LEGADO[`fa-${name}`] = name
for (const line of CHANGED.trim().split('\n')) {
  const [name, ...former] = line.trim().split(' ')
  for (const formerName of former) ICONE_LEGADO[`fa-${formerName}`] = name
}

/** The present name of an icon that stored data names, however old the data is. */
export const iconeLucide = (name: unknown) => {
  if (typeof name !== 'string' || !name) return 'circle'
  // Unknown names draw an empty icon.
  return (Object.hasOwn(ICONE_LEGADO, name) ? ICONE_LEGADO[name] : name) as IconName
}
