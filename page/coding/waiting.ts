import { announce } from '../kernel/announce'
import { state } from '../kernel/state'
import { gistOf } from './cards'
import { type CodeMessage, isOpen } from './message'
import { projectReturns } from './moments'
import { activeProject, type CodeProjectState } from './project'
import { hidesConversation } from './viewer'

export const isInSight = (project: CodeProjectState) =>
  state.view === 'code' && activeProject() === project && state.codeView === 'chat' && !hidesConversation(project)

const told = new WeakSet<CodeMessage>()

/** Tells those who hear the page what an agent waits for that they are with, each thing once. */
export const tellWaiting = ({ mensagens }: CodeProjectState) => {
  for (const card of mensagens) {
    if (!isOpen(card) || told.has(card)) continue
    told.add(card)
    announce(gistOf(card))
  }
}
projectReturns.on(tellWaiting)
