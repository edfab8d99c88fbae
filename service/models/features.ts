import { choices, features, saveChoices } from '../../common/models'
import { type Backend, post } from '../api/route'
import type { Instructions } from './helpers'
import type { Models } from './offer'

/** What the page learns about an account: the models it may use, and which one serves which kind of work. */
export const addFeatures = (backend: Backend, models: Models, instructions: Instructions) => {
  post(backend, features, { open: true, guests: true }, async (_, caller) => {
    await backend.people.look(backend, caller)
    const { member } = caller
    // Instructions are for members only: anybody can sign up, or come as a guest.
    const instructed = member && !member.host
    return {
      features: member ? (await backend.access.rightsOf(member)).features : {},
      llmProviders: await models.offered(caller),
      promptExtra: instructed ? await instructions.for(member.orgId) : '',
      promptForOthers: instructed ? await instructions.for(null) : '',
    }
  })
  post(backend, choices, { open: true, guests: true }, (_, caller) => models.chosen(caller))
  post(backend, saveChoices, {}, (chosen, { uid }) => models.choices.save(`person:${uid}`, chosen))
}
