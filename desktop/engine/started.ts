/** An engine at work, as much of it as both of ours have in common. */
interface Started<Session> {
  config: { cwd: string }
  sessions: Map<string, Session>
  /** The latest that was made or spoken to. */
  current: Session | null
}

/** The ways to what an engine works on; `started` is null while it doesn't. */
export const waysTo = <Session, Engine extends Started<Session>>(started: () => Engine | null) => {
  const engine = () => {
    const now = started()
    if (!now) throw new Error('O módulo de código não está ativo.')
    return now
  }
  return {
    engine,
    sessionOf(id: string) {
      const session = engine().sessions.get(id)
      if (!session) throw new Error('Sessão não encontrada.')
      engine().current = session
      return session
    },
  }
}
