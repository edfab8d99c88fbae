import { choices, features, saveChoices } from '../../common/models'
import { addRoute, type Backend } from '../api/route'
import type { Instructions } from './context-sources'
import type { Models } from './models'

/** What the page learns about an account: the models it may use, and which one serves which kind of work. */
export const addFeatures = (backend: Backend, models: Models, instructions: Instructions) => {
  addRoute(backend, features, { open: true, guests: true }, async (_, caller) => {
    await backend.people.refresh(backend, caller)
    const { member } = caller
    // Instructions are for members only: anybody can sign up, or come as a guest.
    const getsInstructions = member && !member.host
    return {
      features: member ? (await backend.access.rightsOf(member)).features : {},
      llmProviders: await models.offered(caller),
      promptExtra: getsInstructions ? await instructions.for(member.orgId) : '',
      promptForOthers: getsInstructions ? await instructions.for(null) : '',
    }
  })
  addRoute(backend, choices, { open: true, guests: true }, (_, caller) => models.chosen(caller))
  addRoute(backend, saveChoices, {}, (chosen, { uid }) => models.choices.save(`person:${uid}`, chosen))
}
