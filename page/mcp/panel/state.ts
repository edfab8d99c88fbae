import { accountState } from '../../kernel/state'
import type { TaskRunner } from '../../kernel/work'

/** The form that adds servers, while it is open. */
export interface AddFormState {
  /** 'campos': separate fields, only on the desktop. 'json': a pasted recipe. */
  mode: 'campos' | 'json'
  work: TaskRunner
}

const newPanel = () => ({
  /** Whether the recommendations are folded, as for people who have servers already. */
  isFolded: false,
  isLoading: false,
  /** The names of the catalogue's servers that are being installed. */
  installing: new Set<string>(),
  adding: null as AddFormState | null,
  /** Servers whose options are open. */
  openServers: new Set<string>(),
  /** The tool whose form is open, by server and tool. */
  openTool: null as string | null,
})

declare module '../../kernel/state' {
  interface State {
    mcpPanel: ReturnType<typeof newPanel>
  }
}
accountState(() => ({ mcpPanel: newPanel() }))
