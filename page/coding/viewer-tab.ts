/** One thing of a project to look at, beside its conversation. */
export interface CodeViewerTab {
  /** Unique in its project. */
  id: string
  icon: string
  /** Already translated. */
  label: string
  title?: string
  /** Stands behind the label: a number. */
  badge?(): unknown
  /** What stands above the view: whose it is, and what can be done with it. */
  head(): unknown
  view(): unknown
  /** Whether it may go: the person may be asked. One without this always stays. */
  close?(): boolean | Promise<boolean>
}
