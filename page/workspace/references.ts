import type { Prompt } from '../chat/prompt'
import { genFileId } from '../documents/files'
import { redraw } from '../kernel/markup'
import { changeDraft, draftOf } from '../threads/drafts'
import type { Thread } from '../threads/thread'
import { labelOf } from './paths'

/** A file or folder of this computer that a prompt names. The model gets its path, and may ask for its content. */
export interface PathRef {
  fid: string
  /** Its name, after that of the folder that contains it. */
  label: string
  path: string
  isDir: boolean
}

declare module '../threads/drafts' {
  interface Draft {
    /** The files and folders that will go with the prompt, in the order in which they were chosen. */
    paths?: PathRef[]
  }
}

export const pathRefsOf = (thread: Thread) => draftOf(thread.id).paths ?? []

/** Adds paths to the thread's next prompt. Returns how many of them weren't there yet. */
export const addPathRefs = (thread: Thread, paths: Pick<PathRef, 'path' | 'isDir'>[]) => {
  const refs = pathRefsOf(thread)
  const newPaths = paths.filter(({ path }) => !refs.some(ref => ref.path === path))
  const added = newPaths.map(({ path, isDir }) => ({ fid: genFileId(thread), label: labelOf(path), path, isDir }))
  changeDraft(thread.id, { paths: [...refs, ...added] })
  redraw()
  return added.length
}

export const removePendingPathRef = (thread: Thread, ref: PathRef) => {
  changeDraft(thread.id, { paths: pathRefsOf(thread).filter(({ fid }) => fid !== ref.fid) })
  redraw()
}

const LEGEND = 'Referências de ID neste prompt:'

/** Adds the chosen paths to a prompt, after its attached files. */
export const joinPathRefs = ({ thread, text, message }: Prompt) => {
  const refs = pathRefsOf(thread)
  changeDraft(thread.id, { paths: [] })
  const lines = refs.map(({ fid, path, isDir }) => `${fid} = ${isDir ? 'pasta' : 'arquivo'} "${path}"`).join('\n')
  const promptText = message.promptText ?? text
  const hasLegend = promptText.startsWith(`${LEGEND}\n`) && message.attachedFiles
  const legendEnd = hasLegend ? `${promptText}\n\n`.indexOf('\n\n') : 0
  const legend = hasLegend ? `${promptText.slice(0, legendEnd)}\n${lines}` : `${LEGEND}\n${lines}`
  const paths = refs.map(({ path }) => `[caminho: ${path}]`).join('\n')
  message.promptText = `${legend}\n\n${paths}\n\n${promptText.slice(legendEnd).trimStart()}`.trimEnd()
  message.pathRefs = refs
}
