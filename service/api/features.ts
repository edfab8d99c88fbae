import type { Hono } from 'hono'
import * as v from 'valibot'
import { type Backend, post } from './route'

export const addFeatures = (app: Hono, backend: Backend) => {
  post(app, backend, '/me/features', { body: v.object({}), open: true }, () => ({
    features: {},
    llmProviders: [],
    promptExtra: '',
  }))
}
