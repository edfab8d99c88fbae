import { accountState } from '../../kernel/state'

/** The form for new servers, while it shows. */
export interface Adding {
  /** How the person says what to install: on the web always by a recipe. */
  mode: 'campos' | 'json'
  isBusy?: boolean
  failure?: string
}

declare module '../../kernel/state' {
  interface State {
    mcpPanel: {
      /** Recommendations stand back for whoever has servers already. */
      isFolded: boolean
      isAsking: boolean
      /** Of the catalogue, by their names. */
      installing: Set<string>
      adding: Adding | null
      /** Servers whose options are open. */
      openServers: Set<string>
      /** The one tool whose place for running it is open, by server and tool. */
      openTool: string | null
    }
  }
}
accountState(() => ({
  mcpPanel: {
    isFolded: false,
    isAsking: false,
    installing: new Set(),
    adding: null,
    openServers: new Set(),
    openTool: null,
  },
}))
