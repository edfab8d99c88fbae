import { state } from '../../kernel/state'
import { saidBy } from '../engine'
import { codeMotorEscolhido } from '../motor'
import { activeProject } from '../project'
import { codeRenderStatus } from '../status'

/** Whether our own engine works here, or would: only that one can be shaped. A colleague's is theirs to shape. */
export const isOurs = () => !activeProject()?.suggest && (state.codeMotor?.id ?? codeMotorEscolhido()) === 'harness'

/**
 * Has the engine that runs work another way, and says so once it does. What was chosen is kept by then: engines that start
 * later begin with it.
 */
export const tellOurs = async (tell: () => Promise<unknown>, said: () => string) => {
  try {
    if (state.codeMotor?.id === 'harness') await tell()
    codeRenderStatus(said, 'ok')
  } catch (error) {
    codeRenderStatus(() => saidBy(error as Error), 'erro')
  }
}
