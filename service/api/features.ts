import type { Hono } from 'hono'
import * as v from 'valibot'
import { Choices } from '../models/choices'
import type { Models } from '../models/offer'
import { type Backend, post } from './route'

const nothing = v.object({})

/** What the page learns about an account: the models it may use, and which one serves which kind of work. */
export const addFeatures = (app: Hono, backend: Backend, models: Models) => {
  post(app, backend, '/me/features', { body: nothing, open: true }, async (_, caller) => ({
    features: {},
    llmProviders: await models.offered(caller),
    promptExtra: '',
  }))
  post(app, backend, '/me/aimodos-get', { body: nothing, open: true }, (_, caller) => models.chosen(caller))
  post(app, backend, '/me/aimodos-save', { body: Choices }, (choices, { uid }) =>
    models.choices.save(`person:${uid}`, choices),
  )
}
