import { accountState } from '../../kernel/state'
import type { Work } from '../../kernel/work'

/** The form for new servers, while it shows. */
export interface Adding {
  /** How the person says what to install: on the web always by a recipe. */
  mode: 'campos' | 'json'
  work: Work
}

const newPanel = () => ({
  /** Recommendations stand back for whoever has servers already. */
  isFolded: false,
  isAsking: false,
  /** Of the catalogue, by their names. */
  installing: new Set<string>(),
  adding: null as Adding | null,
  /** Servers whose options are open. */
  openServers: new Set<string>(),
  /** The one tool whose place for running it is open, by server and tool. */
  openTool: null as string | null,
})

declare module '../../kernel/state' {
  interface State {
    mcpPanel: ReturnType<typeof newPanel>
  }
}
accountState(() => ({ mcpPanel: newPanel() }))
