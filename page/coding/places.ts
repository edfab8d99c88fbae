import { newTable, type Piece, type Row } from '../kernel/table'

/**
 * The places of the coding screen that its features fill. A piece draws what it has to say of the project that shows
 * (`activeProject()`), which there may be none of, and nothing where it has nothing to say.
 */
export const codePlaces = {
  /** Right behind the folder's name in the top bar: what is special about it, each a `.chip`. */
  marks: newTable<Piece>(),
  /** Choices in the top bar, each a `.pick`: knowledge 10, model 20. */
  picks: newTable<Piece>(),
  /** Its buttons, each an `.icon`: colleagues 10, plugins 20, terminal 30, light and dark 90. */
  tools: newTable<Piece>(),
  /** Parts of the side bar, each with a `.cap` above it: projects 10, files 20. */
  side: newTable<Piece>(),
  /** On the bar above the conversation, behind the views and before the status. */
  bar: newTable<Piece>(),
  /** The same, behind the status. */
  barEnd: newTable<Piece>(),
  /** Between the conversation and the prompt box: the terminal. */
  panels: newTable<Piece>(),
  /** Under the text of the prompt box, each a `.pick`: how the agent works. */
  chips: newTable<Piece>(),
  /** Below the prompt box: what the session took so far. */
  foot: newTable<Piece>(),
}

/** What the middle column can show of a project: the conversation, or something else in its place. */
interface ProjectView extends Row {
  icon: string
  label: string
  /** Absent: always. */
  when?(): boolean
  view(): unknown
}
export const projectViews = newTable<ProjectView>()
