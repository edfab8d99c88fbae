import type { Hono } from 'hono'
import { choices, features, saveChoices } from '../../common/models'
import type { Instructions } from '../console/instructions'
import type { Models } from '../models/offer'
import { type Backend, post } from './route'

/** What the page learns about an account: the models it may use, and which one serves which kind of work. */
export const addFeatures = (app: Hono, backend: Backend, models: Models, instructions: Instructions) => {
  post(app, backend, features, { open: true, guests: true }, async (_, caller) => {
    await backend.people.look(backend, caller)
    return {
      features: caller.member ? (await backend.access.rightsOf(caller.member)).features : {},
      llmProviders: await models.offered(caller),
      promptExtra: await instructions.for(caller.member?.orgId ?? null),
    }
  })
  post(app, backend, choices, { open: true, guests: true }, (_, caller) => models.chosen(caller))
  post(app, backend, saveChoices, {}, (chosen, { uid }) => models.choices.save(`person:${uid}`, chosen))
}
