import type { Prompt } from '../chat/prompt'
import { genFileId } from '../documents/files'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import type { Thread } from '../threads/thread'
import { labelOf } from './paths'

/** A file or folder of this computer that a prompt names. The model gets its path, and may ask for what it holds. */
export interface PathRef {
  fid: string
  /** Its name, behind that of the folder that it lies in. */
  label: string
  path: string
  isDir: boolean
}

declare module '../kernel/state' {
  interface State {
    /** What goes with each thread's next prompt, in the order in which it was chosen. */
    pendingPathRefs: WeakMap<Thread, PathRef[]>
  }
}
accountState(() => ({ pendingPathRefs: new WeakMap() }))

export const pathRefsOf = (thread: Thread) => state.pendingPathRefs.get(thread) ?? []

/** Lets paths go with the thread's next prompt, and answers how many of them weren't there yet. */
export const addPathRefs = (thread: Thread, paths: Pick<PathRef, 'path' | 'isDir'>[]) => {
  const refs = pathRefsOf(thread)
  const fresh = paths.filter(({ path }) => !refs.some(ref => ref.path === path))
  const added = fresh.map(({ path, isDir }) => ({ fid: genFileId(thread), label: labelOf(path), path, isDir }))
  state.pendingPathRefs.set(thread, [...refs, ...added])
  redraw()
  return added.length
}

export const removePendingPathRef = (thread: Thread, ref: PathRef) => {
  state.pendingPathRefs.set(
    thread,
    pathRefsOf(thread).filter(one => one !== ref),
  )
  redraw()
}

const LEGEND = 'Referências de ID neste prompt:'

/** Puts the paths that wait into the prompt, behind the files that go with it. */
export const joinPathRefs = ({ thread, text, message }: Prompt) => {
  const refs = pathRefsOf(thread)
  state.pendingPathRefs.delete(thread)
  const lines = refs.map(({ fid, path, isDir }) => `${fid} = ${isDir ? 'pasta' : 'arquivo'} "${path}"`).join('\n')
  const said = message.promptText ?? text
  const hasLegend = said.startsWith(`${LEGEND}\n`) && message.attachedFiles
  const end = hasLegend ? `${said}\n\n`.indexOf('\n\n') : 0
  const legend = hasLegend ? `${said.slice(0, end)}\n${lines}` : `${LEGEND}\n${lines}`
  const paths = refs.map(({ path }) => `[caminho: ${path}]`).join('\n')
  message.promptText = `${legend}\n\n${paths}\n\n${said.slice(end).trimStart()}`.trimEnd()
  message.pathRefs = refs
}
